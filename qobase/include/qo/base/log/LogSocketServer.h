#pragma once

#include <qo/base/ipc/SocketServerAdapter.h>
#include <qo/base/log/DltFraming.h>
#include <qo/base/log/ILogStream.h>
#include <qo/base/log/LogContentQueue.h>

#include <memory>

namespace qo::base::log {

/// Writes the log, as DLT messages, to every peer that has connected to a TCP port. Records kept while there was none
/// go to the first.
class LogSocketServer final : public ILogStream, private ipc::IServerStreamReceiver {
public:
    /// Starts the adapter. Give this stream to `queue` afterwards.
    LogSocketServer(LogContentQueue& queue, std::unique_ptr<ipc::SocketServerAdapter> adapter, DltFraming framing);
    ~LogSocketServer() override { m_Adapter->stop(); }

    bool isConnected() const override { return m_Adapter->getClientCount() > 0; }
    void write(std::string_view record) override { m_Adapter->sendToAll(m_Framing(record)); }
    void finish(std::chrono::milliseconds timeout) override { m_Adapter->flush(timeout); }

private:
    void clientConnected(unsigned client) override;
    bool receive(unsigned, std::string_view) override { return true; }
    void clientDisconnected(unsigned) override {}

    const ContextStandard m_Log{typeid(LogSocketServer)};
    LogContentQueue& m_Queue;
    DltFraming m_Framing;
    const std::unique_ptr<ipc::SocketServerAdapter> m_Adapter;
};

}  // namespace qo::base::log
