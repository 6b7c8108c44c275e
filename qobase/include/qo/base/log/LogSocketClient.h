#pragma once

#include <qo/base/ipc/SocketClientAdapter.h>
#include <qo/base/log/DltFraming.h>
#include <qo/base/log/ILogStream.h>
#include <qo/base/log/LogContentQueue.h>

#include <memory>

namespace qo::base::log {

/// Writes the log, as DLT messages, to one TCP server. Ignores what the server sends.
class LogSocketClient final : public ILogStream, private ipc::IClientStreamReceiver {
public:
    /// Starts the adapter. Give this stream to `queue` afterwards.
    LogSocketClient(LogContentQueue& queue, std::unique_ptr<ipc::SocketClientAdapter> adapter, DltFraming framing);
    ~LogSocketClient() override { m_Adapter->stop(); }

    bool isConnected() const override { return m_Adapter->isRunning(); }
    void write(std::string_view record) override { m_Adapter->send(m_Framing(record)); }
    void finish(std::chrono::milliseconds timeout) override { m_Adapter->flush(timeout); }

private:
    void connected() override { m_Queue.flushQueued(); }
    bool receive(std::string_view) override { return true; }
    void disconnected() override {}

    LogContentQueue& m_Queue;
    DltFraming m_Framing;
    const std::unique_ptr<ipc::SocketClientAdapter> m_Adapter;
};

}  // namespace qo::base::log
