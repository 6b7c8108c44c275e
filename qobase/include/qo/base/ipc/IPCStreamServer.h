#pragma once

#include <qo/base/ipc/IPCDecoder.h>
#include <qo/base/ipc/IPCEncoder.h>
#include <qo/base/ipc/IServerStreamReceiver.h>
#include <qo/base/ipc/IServerStreamSender.h>
#include <qo/base/log/Context.h>

#include <cstddef>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <typeinfo>

namespace qo::base::ipc {

/// The server's end of any number of IPC connections: lets clients attach to the events of an interface, and hands
/// their requests to the derived class. Put it on a stream like this:
///
///     std::shared_ptr adapter = SocketServerAdapter::create(typeid(Owner), 3490, 100);
///     server.setStreamSender(adapter);
///     adapter->start(server);
///
/// Stop the stream before the derived object is destroyed. The callbacks run on the stream's thread; send, write,
/// broadcast and getClientCount are thread-safe.
class IPCStreamServer : public IServerStreamReceiver {
public:
    /// Logs under the owner's name. `maxDataSize` is that of each connection's IPCDecoder.
    IPCStreamServer(IPCInterface interface, const std::type_info& owner,
                    std::size_t maxDataSize = IPCDecoder::defaultMaxDataSize);
    virtual ~IPCStreamServer();

    /// Call it once, before the stream starts.
    void setStreamSender(std::shared_ptr<IServerStreamSender> sender);

    void send(unsigned client, const IPCEncoder& encoder);
    void write(unsigned client, std::string frame);

    /// Sends an event to every client that has attached to it.
    void broadcast(const IPCEncoder& encoder);

    std::size_t getClientCount() const;

    // For the stream's thread.
    void addClient(unsigned client);
    void removeClient(unsigned client);
    /// As IPCDecoder::decode. Drops the bytes of an unknown client.
    bool decode(unsigned client, std::string_view data);

    void clientConnected(unsigned client) override { addClient(client); }
    bool receive(unsigned client, std::string_view data) override { return decode(client, data); }
    void clientDisconnected(unsigned client) override { removeClient(client); }

protected:
    /// Answer with send(client, IPCEncoder::forResponse(decoder)), if at all. Return false to send the client an error.
    virtual bool handleRequest(unsigned client, IPCDecoder& decoder) = 0;

    /// The client has attached to the event that the decoder's packet names.
    virtual void clientAttached(unsigned client, IPCDecoder& decoder) = 0;

private:
    class IPCServerClient;

    const IPCInterface m_Interface;
    const log::ContextStandard m_Log;
    const std::size_t m_MaxDataSize;
    std::shared_ptr<IServerStreamSender> m_StreamSender;

    /// Guards m_Clients and the events they have attached to. The stream's thread, which alone changes them, reads
    /// without it.
    mutable std::mutex m_Mutex;
    std::map<unsigned, std::unique_ptr<IPCServerClient>> m_Clients;
};

}  // namespace qo::base::ipc
