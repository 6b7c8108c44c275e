#pragma once

#include <qo/base/ipc/IPCDescription.h>

namespace qo::base::log {

constexpr std::uint32_t logMessageId = 0;

/// The request by which one process sends a log record to another. It isn't answered, unless it is refused.
inline ipc::IPCRequest logMessageRequest() {
    ipc::IPCRequest request{"LogMessage", logMessageId, {}, {}};
    request.arguments.add(IPC::DataDescription::TYPE_BYTES);
    return request;
}

}  // namespace qo::base::log
