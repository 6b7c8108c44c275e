#pragma once

#include <qo/base/ipc/SocketClientAdapter.h>
#include <qo/base/log/ILogStream.h>
#include <qo/base/log/LogContentQueue.h>

#include <functional>
#include <memory>
#include <string>

namespace qo::base::log {

/// Writes the log to one peer over TCP: as DLT messages with a DltFraming, or to another process's IPCLogServer with an
/// IPCLogFraming.
class LogSocketClient final : public ILogStream {
public:
    using Framing = std::function<std::string(std::string_view record)>;

    /// queue: the one that gets this stream.
    LogSocketClient(LogContentQueue& queue, std::unique_ptr<ipc::SocketClientAdapter> adapter, Framing framing);

    bool isConnected() const override { return m_Adapter->isConnected(); }
    void write(std::string_view record) override { m_Adapter->send(m_Framing(record)); }

private:
    const Framing m_Framing;
    const std::unique_ptr<ipc::SocketClientAdapter> m_Adapter;
};

}  // namespace qo::base::log
