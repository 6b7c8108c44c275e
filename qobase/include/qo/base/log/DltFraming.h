#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace qo::base::log {

/// Makes complete DLT messages out of records, for one stream: puts the first four bytes of the standard header in
/// front of each, with a counter of its own, and the storage header in front of that where a file wants it. Used by one
/// thread at a time.
class DltFraming {
public:
    /// ecuId: for the storage header; its first four characters count.
    DltFraming(bool withStorageHeader, std::string_view ecuId);

    /// record: at most LogContentQueue::maxRecordSize bytes.
    std::string operator()(std::string_view record);

private:
    std::string m_EcuId;  // four bytes, or empty without storage headers
    std::uint8_t m_Counter = 0;
};

}  // namespace qo::base::log
