#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace qo::base::log {

/// The id of the request "LogMessage", by which one process sends a log record to another. Its one item is the record.
constexpr std::uint32_t logMessageId = 0;

/// Makes a request "LogMessage" out of each record. Used by one thread at a time.
class IPCLogFraming {
public:
    std::string operator()(std::string_view record);

private:
    std::uint32_t m_Sequence = 0;  // of the last request
};

}  // namespace qo::base::log
