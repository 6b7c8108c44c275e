#include <qo/base/ipc/IPCEncoder.h>
#include <qo/base/log/IPCLogFraming.h>
#include <qo/base/log/IPCLogServer.h>

#include <IPC.pb.h>

#include <utility>

namespace qo::base::log {

namespace {

// The first item, if it is one of bytes and all there; otherwise nothing.
std::string_view readBytes(const IPC::Packet& packet, std::string_view data) {
    if (packet.item_count() == 0) {
        return {};
    }
    if (packet.item_size() == 0 || packet.item(0).index() != 0) {
        return data;
    }
    const IPC::DataDescription& item = packet.item(0);
    if ((item.has_type() && item.type() != IPC::DataDescription::TYPE_BYTES) || item.size() > data.size()) {
        return {};
    }
    return item.has_size() ? data.substr(0, item.size()) : data;
}

}  // namespace

IPCLogServer::IPCLogServer(LogContentQueue& output, std::unique_ptr<ipc::SocketServerAdapter> adapter)
    : m_Output(output),
      m_Adapter(std::move(adapter)) {
    m_Adapter->start(*this);
}

void IPCLogServer::clientConnected(unsigned client) {
    m_Clients[client];
    m_Log.debug("Client %x connected (%zu)", client, m_Clients.size());
}

void IPCLogServer::clientDisconnected(unsigned client) {
    m_Log.debug("Client %x disconnected (%zu)", client, m_Clients.size());
    m_Clients.erase(client);
}

bool IPCLogServer::receive(unsigned client, std::string_view data) {
    const bool isSound = m_Clients[client].decode(
        data, [&](const IPC::Packet& packet, std::string_view items) { handle(client, packet, items); });
    if (!isSound) {
        m_Log.error("Client %x sends a message longer than allowed, closing its connection", client);
    }
    return isSound;
}

void IPCLogServer::handle(unsigned client, const IPC::Packet& packet, std::string_view data) {
    switch (packet.nature()) {
        case IPC::Packet::NATURE_REQUEST:
            if (!handleRequest(packet, data)) {
                refuse(client, packet);
            }
            break;
        case IPC::Packet::NATURE_ATTACH:
            m_Log.debug("Client %x attachError %x", client, packet.member_id());  // there are no events
            refuse(client, packet);
            break;
        case IPC::Packet::NATURE_NONE:
            m_Log.error("not supported nature=%d", packet.nature());
            break;
        default:
            break;  // what only a client takes
    }
}

bool IPCLogServer::handleRequest(const IPC::Packet& packet, std::string_view data) {
    const std::string_view record = readBytes(packet, data);
    if (packet.member_id() != logMessageId || record.empty()) {
        return false;
    }
    m_Output.write(record);
    return true;
}

void IPCLogServer::refuse(unsigned client, const IPC::Packet& packet) {
    IPC::Packet answer;
    answer.set_member_id(packet.member_id());
    if (packet.nature() == IPC::Packet::NATURE_ATTACH) {
        answer.set_nature(IPC::Packet::NATURE_ATTACH_ERROR);
    } else {
        answer.set_nature(IPC::Packet::NATURE_REQUEST_ERROR);
        answer.set_sequence(packet.sequence());
    }
    m_Adapter->send(client, ipc::encode(answer));
}

}  // namespace qo::base::log
