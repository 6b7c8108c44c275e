#pragma once

#include <qo/base/ipc/IClientStreamReceiver.h>
#include <qo/base/ipc/IClientStreamSender.h>
#include <qo/base/ipc/IPCDecoder.h>
#include <qo/base/ipc/IPCEncoder.h>
#include <qo/base/log/Context.h>

#include <atomic>
#include <memory>
#include <string>
#include <string_view>
#include <typeinfo>

namespace qo::base::ipc {

/// The client's end of an IPC connection: sends requests and attaches to events. Derive from it, implement the
/// callbacks of IIPCClient, and put it on a stream:
///
///     std::shared_ptr adapter = SocketClientAdapter::create(typeid(Owner), "localhost", 3490);
///     client.setStreamSender(adapter);
///     adapter->setReceiver(&client);
///     adapter->start();
///
/// Stop the stream before the derived object is destroyed. The callbacks run on the stream's thread; attach, send,
/// write and isConnected are thread-safe.
class IPCStreamClient : public IClientStreamReceiver, protected IIPCClient {
public:
    /// Logs under the owner's name.
    explicit IPCStreamClient(const std::type_info& owner);
    virtual ~IPCStreamClient() = default;

    /// Call it once, before the stream starts.
    void setStreamSender(std::shared_ptr<IClientStreamSender> sender);

    bool isConnected() const { return m_IsConnected; }

    // These three return false if nothing was sent.

    /// The server answers with onAttached or onAttachError. Attach again after each connected().
    bool attach(const IPCEvent& event);
    bool send(const IPCEncoder& encoder);
    bool write(std::string frame);

    /// As IPCDecoder::decode.
    bool decode(std::string_view data);

    // An override has to call these.
    void connected() override { m_IsConnected = true; }
    bool receive(std::string_view data) override { return decode(data); }
    void disconnected() override;

private:
    const log::ContextStandard m_Log;
    IPCDecoder m_Decoder{nullptr, this};  // the stream's thread alone
    std::shared_ptr<IClientStreamSender> m_StreamSender;
    std::atomic<bool> m_IsConnected = false;
};

}  // namespace qo::base::ipc
