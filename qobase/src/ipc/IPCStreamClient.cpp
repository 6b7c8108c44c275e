/*
 * Turns attach requests and messages into frames for one stream sender, and feeds the server's
 * bytes to a decoder. Sending fails until setStreamSender() has been called.
 */
#include <qo/base/ipc/IPCStreamClient.h>
#include <qo/base/log/Assertion.h>

#include <utility>

namespace qo::base::ipc {

IPCStreamClient::IPCStreamClient(const std::type_info& owner) : m_Log(owner, "IPCStreamClient") {
    m_Log.debug("Start");
}

void IPCStreamClient::setStreamSender(std::shared_ptr<IClientStreamSender> sender) {
    // The sender can be set once; a second call fails the assertion.
    QO_ASSERT(!m_StreamSender);
    m_StreamSender = std::move(sender);
}

bool IPCStreamClient::attach(const IPCEvent& event) {
    m_Log.debug("attach %s", event.name.c_str());
    std::string frame;
    return IPCEncoder::encodeAttach(frame, event.id) && write(std::move(frame));
}

bool IPCStreamClient::send(const IPCEncoder& encoder) {
    std::string frame;
    return encoder.encode(frame) && write(std::move(frame));
}

bool IPCStreamClient::write(std::string frame) {
    return m_StreamSender && m_StreamSender->send(std::move(frame));
}

bool IPCStreamClient::decode(std::string_view data) {
    if (!m_Decoder.decode(data)) {
        m_Log.error("The server sends a message longer than allowed, closing the connection");
        return false;
    }
    return true;
}

void IPCStreamClient::disconnected() {
    m_IsConnected = false;
    // Bytes of the next connection must not be joined to a message that the old one left
    // incomplete.
    m_Decoder.reset();
}

}  // namespace qo::base::ipc
