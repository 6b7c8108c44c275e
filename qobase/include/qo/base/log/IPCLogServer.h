#pragma once

#include <qo/base/ipc/IPCStreamServer.h>
#include <qo/base/ipc/SocketServerAdapter.h>
#include <qo/base/log/LogContentQueue.h>

#include <memory>

namespace qo::base::log {

/// Takes in the records that other processes send with an IPCLogClient, and writes them into this process's queue, on
/// the adapter's thread. Refuses those that are too short or too long for a DLT message.
class IPCLogServer final : private ipc::IPCStreamServer {
public:
    /// Starts the adapter. Keep `output` alive as long as this object.
    IPCLogServer(LogContentQueue& output, std::shared_ptr<ipc::SocketServerAdapter> adapter);
    ~IPCLogServer() override;

private:
    bool handleRequest(unsigned client, ipc::IPCDecoder& decoder) override;
    void clientAttached(unsigned, ipc::IPCDecoder&) override {}

    LogContentQueue& m_Output;
    const std::shared_ptr<ipc::SocketServerAdapter> m_Adapter;
};

}  // namespace qo::base::log
