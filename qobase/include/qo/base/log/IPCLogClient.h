#pragma once

#include <qo/base/ipc/IPCStreamClient.h>
#include <qo/base/ipc/SocketClientAdapter.h>
#include <qo/base/log/ILogStream.h>
#include <qo/base/log/LogContentQueue.h>

#include <cstdint>
#include <memory>

namespace qo::base::log {

/// Sends the log to the IPCLogServer of another process, each record as one request. Ignores the answers.
class IPCLogClient final : public ILogStream, private ipc::IPCStreamClient {
public:
    /// Starts the adapter. Give this stream to `queue` afterwards.
    IPCLogClient(LogContentQueue& queue, std::shared_ptr<ipc::SocketClientAdapter> adapter);
    ~IPCLogClient() override;

    bool isConnected() const override { return IPCStreamClient::isConnected(); }
    void write(std::string_view record) override;
    void finish(std::chrono::milliseconds timeout) override { m_Adapter->flush(timeout); }

private:
    void connected() override;

    void onEvent(ipc::IPCDecoder&) override {}
    void onAttached(ipc::IPCDecoder&) override {}
    void onAttachError(ipc::IPCDecoder&) override {}
    void onRequestError(ipc::IPCDecoder&) override {}
    void onResponse(ipc::IPCDecoder&) override {}

    LogContentQueue& m_Queue;
    const ipc::IPCRequest m_Request;
    std::uint32_t m_Sequence = 0;  // of the last request; guarded by the queue
    const std::shared_ptr<ipc::SocketClientAdapter> m_Adapter;
};

}  // namespace qo::base::log
