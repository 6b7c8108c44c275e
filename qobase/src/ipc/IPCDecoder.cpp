#include <qo/base/ipc/IPCDecoder.h>

#include <IPC.pb.h>
#include <google/protobuf/io/coded_stream.h>

#include <algorithm>

namespace qo::base::ipc {

using google::protobuf::io::CodedInputStream;

namespace {

constexpr std::size_t markSize = 2;
constexpr std::size_t longestVarint = 10;

// Removes what lies in front of a start mark. False when there is no whole mark; a first half stays.
bool seekMark(std::string_view& bytes) {
    while (true) {
        bytes.remove_prefix(std::min(bytes.find('['), bytes.size()));
        if (bytes.size() < markSize) {
            return false;
        }
        if (bytes[1] == '&') {
            return true;
        }
        bytes.remove_prefix(markSize);  // the second byte isn't looked at again, even if it is another '['
    }
}

}  // namespace

bool IPCDecoder::decode(std::string_view received, const Handler& handler) {
    m_Rest.append(received);
    std::string_view bytes = m_Rest;
    Next next = Next::search;
    while (next == Next::search) {
        next = takeMessage(bytes, handler);
    }
    m_Rest.erase(0, m_Rest.size() - bytes.size());
    return next != Next::giveUp;
}

// Leaves `bytes` behind the message, or at the start of an unfinished one.
IPCDecoder::Next IPCDecoder::takeMessage(std::string_view& bytes, const Handler& handler) {
    if (!seekMark(bytes)) {
        return Next::wait;
    }
    const std::string_view frame = bytes.substr(markSize);
    CodedInputStream input(reinterpret_cast<const std::uint8_t*>(frame.data()), static_cast<int>(frame.size()));
    std::uint32_t packetSize = 0;
    if (!input.ReadVarint32(&packetSize)) {
        return frame.size() < longestVarint ? Next::wait : Next::giveUp;
    }
    if (packetSize > maxPacketSize) {
        return Next::giveUp;
    }
    const std::string_view content = frame.substr(static_cast<std::size_t>(input.CurrentPosition()));
    if (content.size() < packetSize) {
        return Next::wait;
    }
    IPC::Packet packet;
    if (!packet.ParseFromArray(content.data(), static_cast<int>(packetSize))) {
        bytes = content.substr(packetSize);  // it was no frame, so the search goes on
        return Next::search;
    }
    if (packet.data_length() > maxDataSize) {
        return Next::giveUp;
    }
    const std::string_view data = content.substr(packetSize);
    if (data.size() < packet.data_length()) {
        return Next::wait;
    }
    bytes = data.substr(packet.data_length());
    handler(packet, data.substr(0, packet.data_length()));
    return Next::search;
}

}  // namespace qo::base::ipc
