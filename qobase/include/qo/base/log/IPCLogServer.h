#pragma once

#include <qo/base/ipc/IPCDecoder.h>
#include <qo/base/ipc/SocketServerAdapter.h>
#include <qo/base/log/LogContentQueue.h>

#include <map>
#include <memory>

namespace qo::base::log {

/// Takes in the log records of other processes, sent with an IPCLogFraming, and writes them into this process's queue.
class IPCLogServer final : private ipc::IServerStreamReceiver {
public:
    /// output: must outlive this object.
    IPCLogServer(LogContentQueue& output, std::unique_ptr<ipc::SocketServerAdapter> adapter);

private:
    void clientConnected(unsigned client) override;
    bool receive(unsigned client, std::string_view data) override;
    void clientDisconnected(unsigned client) override;

    void handle(unsigned client, const IPC::Packet& packet, std::string_view data);
    bool handleRequest(const IPC::Packet& packet, std::string_view data);
    void refuse(unsigned client, const IPC::Packet& packet);

    const ContextStandard m_Log{typeid(IPCLogServer)};
    LogContentQueue& m_Output;
    std::map<unsigned, ipc::IPCDecoder> m_Clients;              // used by the adapter's thread alone
    const std::unique_ptr<ipc::SocketServerAdapter> m_Adapter;  // last: its thread uses the others
};

}  // namespace qo::base::log
