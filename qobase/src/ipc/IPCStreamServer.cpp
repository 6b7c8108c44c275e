/*
 * Serves one IPC interface to many clients: keeps a decoder and a set of attached events for each
 * connection, and answers attach and request packets. Bytes come in through decode(), which leads
 * to onAttach() or onRequest() of that client; replies go out through send() and write().
 * broadcast() instead picks the clients that have attached to the event. The mutex guards the
 * client map and the attached sets against broadcast() and getClientCount() on other threads.
 * addClient(), removeClient() and decode() must not overlap one another, because they also read
 * the map without it.
 */
#include <qo/base/ipc/IPCStreamServer.h>
#include <qo/base/log/Assertion.h>

#include <set>
#include <utility>
#include <vector>

namespace qo::base::ipc {

/// One connection.
class IPCStreamServer::IPCServerClient final : private IIPCServer {
public:
    IPCServerClient(IPCStreamServer& server, unsigned id) : m_Server(server), m_Id(id) {}

    bool decode(std::string_view data) { return m_Decoder.decode(data); }
    bool isAttached(std::uint32_t eventId) const { return m_Attached.count(eventId) != 0; }

private:
    // An id that the interface doesn't know gets an error reply and leaves no trace in m_Attached.
    // For a known one the order is: record, reply, then clientAttached(), so whatever that call
    // sends to this client comes after the confirmation.
    void onAttach(IPCDecoder& decoder) override {
        const std::uint32_t eventId = decoder.getPacket().member_id();
        const IPCEvent* const event = m_Server.m_Interface.findEvent(eventId);
        if (!event) {
            m_Log.debug(&m_Limiter, "Client %x attachError %x", m_Id, eventId);
            m_Server.send(m_Id, {eventId, IPC::Packet::NATURE_ATTACH_ERROR});
            return;
        }
        {
            const std::lock_guard lock(m_Server.m_Mutex);
            m_Attached.insert(eventId);
        }
        m_Log.debug("Client %x attached %s:%x", m_Id, event->name.c_str(), eventId);
        m_Server.send(m_Id, {eventId, IPC::Packet::NATURE_ATTACHED});
        m_Server.clientAttached(m_Id, decoder);
    }

    void onRequest(IPCDecoder& decoder) override {
        if (!m_Server.handleRequest(m_Id, decoder)) {
            const IPC::Packet& request = decoder.getPacket();
            // The reply repeats the request's sequence, which tells several requests to the same
            // member apart.
            m_Server.send(m_Id, {request.member_id(), IPC::Packet::NATURE_REQUEST_ERROR, request.sequence()});
        }
    }

    IPCStreamServer& m_Server;
    const unsigned m_Id;
    const log::Context m_Log{m_Server.m_Log.getName(), log::flag::standardMask, "IPCServerClient"};
    log::LimitExponentially m_Limiter;
    IPCDecoder m_Decoder{this, nullptr, m_Server.m_MaxDataSize};
    std::set<std::uint32_t> m_Attached;  // guarded by the server's mutex
};

IPCStreamServer::IPCStreamServer(IPCInterface interface, const std::type_info& owner, std::size_t maxDataSize)
    : m_Interface(std::move(interface)),
      m_Log(owner, "IPCStreamServer"),
      m_MaxDataSize(maxDataSize) {}

// Defined here because deleting the connections needs the complete IPCServerClient, which the
// header can't offer.
IPCStreamServer::~IPCStreamServer() = default;

void IPCStreamServer::setStreamSender(std::shared_ptr<IServerStreamSender> sender) {
    QO_ASSERT(!m_StreamSender);
    m_StreamSender = std::move(sender);
}

void IPCStreamServer::addClient(unsigned client) {
    m_Log.debug("Client %x connected (%zu)", client, m_Clients.size() + 1);
    const auto it = m_Clients.find(client);
    QO_ASSERT(it == m_Clients.end());
    auto connection = std::make_unique<IPCServerClient>(*this, client);
    const std::lock_guard lock(m_Mutex);
    m_Clients.emplace(client, std::move(connection));
}

void IPCStreamServer::removeClient(unsigned client) {
    m_Log.debug("Client %x disconnected (%zu)", client, m_Clients.size());
    const std::lock_guard lock(m_Mutex);
    m_Clients.erase(client);
}

bool IPCStreamServer::decode(unsigned client, std::string_view data) {
    const auto found = m_Clients.find(client);
    // Bytes for an unknown client are ignored and count as success. The mutex isn't held here,
    // since onAttach() locks it during the decoding.
    if (found != m_Clients.end() && !found->second->decode(data)) {
        m_Log.error("Client %x sends a message longer than allowed, closing its connection", client);
        return false;
    }
    return true;
}

void IPCStreamServer::send(unsigned client, const IPCEncoder& encoder) {
    if (std::string frame; encoder.encode(frame)) {
        write(client, std::move(frame));
    }
}

void IPCStreamServer::write(unsigned client, std::string frame) {
    if (m_StreamSender) {
        m_StreamSender->send(client, std::move(frame));
    }
}

void IPCStreamServer::broadcast(const IPCEncoder& encoder) {
    std::string frame;
    if (!encoder.encode(frame)) {
        return;
    }
    std::vector<unsigned> attached;
    {
        // Only ids are collected under the lock, as write() may take long. With clients 1, 2 and
        // 3, of which 1 and 3 are attached, the list is {1, 3}.
        const std::lock_guard lock(m_Mutex);
        for (const auto& [client, connection] : m_Clients) {
            if (connection->isAttached(encoder.getMemberId())) {
                attached.push_back(client);
            }
        }
    }
    for (const unsigned client : attached) {
        write(client, frame);
    }
}

std::size_t IPCStreamServer::getClientCount() const {
    const std::lock_guard lock(m_Mutex);
    return m_Clients.size();
}

}  // namespace qo::base::ipc
