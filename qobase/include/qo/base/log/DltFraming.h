#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace qo::base::log {

/// Turns the records of one stream into DLT messages: prepends the first four bytes of the standard header, with the
/// stream's message counter, and optionally a storage header. Use it from one thread at a time.
class DltFraming {
public:
    /// The first four characters of `ecuId` go into the storage header.
    DltFraming(bool withStorageHeader, std::string_view ecuId);

    /// `record` must not be longer than LogContentQueue::maxRecordSize.
    std::string operator()(std::string_view record);

private:
    std::string m_EcuId;  // four bytes, or empty without storage headers
    std::uint8_t m_Counter = 0;
};

}  // namespace qo::base::log
