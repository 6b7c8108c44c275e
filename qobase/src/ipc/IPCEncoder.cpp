#include <qo/base/ipc/IPCDecoder.h>
#include <qo/base/ipc/IPCEncoder.h>
#include <qo/base/log/Context.h>

#include <google/protobuf/io/coded_stream.h>

namespace qo::base::ipc {

using google::protobuf::io::CodedOutputStream;
using Item = IPC::DataDescription;

namespace {

std::string varint(std::uint32_t value) {
    std::uint8_t bytes[5];
    return {bytes, CodedOutputStream::WriteVarint32ToArray(value, bytes)};
}

}  // namespace

IPCEncoder::IPCEncoder(std::uint32_t memberId, IPC::Packet::Nature nature, std::uint32_t sequence) {
    m_Packet.set_nature(nature);
    m_Packet.set_member_id(memberId);
    if (sequence != 0) {
        m_Packet.set_sequence(sequence);
    }
}

IPCEncoder IPCEncoder::forRequest(const IPCRequest& request, std::uint32_t sequence) {
    return {request.id, IPC::Packet::NATURE_REQUEST, sequence};
}

IPCEncoder IPCEncoder::forResponse(const IPCRequest& request, std::uint32_t sequence) {
    return forResponse(request.id, sequence);
}

IPCEncoder IPCEncoder::forResponse(std::uint32_t memberId, std::uint32_t sequence) {
    return {memberId, IPC::Packet::NATURE_RESPONSE, sequence};
}

IPCEncoder IPCEncoder::forResponse(const IPCDecoder& decoder) {
    return forResponse(decoder.getPacket().member_id(), decoder.getPacket().sequence());
}

IPCEncoder IPCEncoder::forEvent(const IPCEvent& event) {
    return {event.id, IPC::Packet::NATURE_EVENT};
}

void IPCEncoder::addItem(Item::Type type, std::string_view bytes, bool withSize, std::optional<std::size_t> count) {
    if (!m_IsCompact || withSize || count) {
        Item& item = *m_Packet.add_item();
        item.set_index(m_Packet.item_count());
        if (!m_IsCompact) {
            item.set_type(type);
        }
        if (count) {
            item.set_count(static_cast<std::uint32_t>(*count));
        }
        if (withSize) {
            item.set_size(static_cast<std::uint32_t>(bytes.size()));
        }
    }
    m_Data += bytes;
    m_Packet.set_item_count(m_Packet.item_count() + 1);
    if (!m_Data.empty()) {
        m_Packet.set_data_length(static_cast<std::uint32_t>(m_Data.size()));
    }
}

void IPCEncoder::addBytes(std::string_view bytes) {
    addItem(Item::TYPE_BYTES, bytes, true);
}

void IPCEncoder::addChar(char value) {
    addItem(Item::TYPE_BYTES, {&value, 1});
}

void IPCEncoder::addByte(std::uint8_t value) {
    addItem(Item::TYPE_BYTE, std::string(1, static_cast<char>(value)));
}

void IPCEncoder::addFixed64(std::uint64_t value) {
    std::uint8_t bytes[sizeof value];
    addItem(Item::TYPE_FIXED64, std::string(bytes, CodedOutputStream::WriteLittleEndian64ToArray(value, bytes)));
}

void IPCEncoder::addString(std::string_view text) {
    addItem(Item::TYPE_STRING, std::string(text.substr(0, text.find('\0'))) + '\0', !m_IsCompact);
}

void IPCEncoder::addInt32(std::int32_t value) {
    const std::uint32_t doubled = static_cast<std::uint32_t>(value) << 1;
    addItem(Item::TYPE_SINT32, varint(value < 0 ? ~doubled : doubled));  // zigzag: 0, -1, 1, -2 become 0, 1, 2, 3
}

void IPCEncoder::addUInt32(std::uint32_t value) {
    addItem(Item::TYPE_UINT32, varint(value));
}

void IPCEncoder::addUInt32List(const std::vector<std::uint32_t>& values) {
    std::string bytes;
    for (const std::uint32_t value : values) {
        bytes += varint(value);
    }
    addItem(Item::TYPE_UINT32, bytes, !m_IsCompact, values.size());
}

void IPCEncoder::addMessage(const google::protobuf::MessageLite& message) {
    std::string bytes;
    if (!message.IsInitialized() || !message.SerializeToString(&bytes)) {
        m_IsOk = false;
        log::contextOf<IPCEncoder>().error("Can't serialize");
        return;
    }
    addItem(Item::TYPE_MESSAGE, bytes, true);
}

bool IPCEncoder::encode(std::string& out) const {
    if (!m_IsOk) {
        log::contextOf<IPCEncoder>().error("Can't create because of encoding issues");
        return false;
    }
    const std::string packet = m_Packet.SerializeAsString();
    if (packet.size() > maxPacketSize) {
        log::contextOf<IPCEncoder>().error("Can't serialize");
        return false;
    }
    out.append("[&").append(varint(static_cast<std::uint32_t>(packet.size()))).append(packet).append(m_Data);
    return true;
}

bool IPCEncoder::encodeRequestError(std::string& out, std::uint32_t memberId, std::uint32_t sequence) {
    return IPCEncoder(memberId, IPC::Packet::NATURE_REQUEST_ERROR, sequence).encode(out);
}

bool IPCEncoder::encodeResponse(std::string& out, std::uint32_t memberId, std::uint32_t sequence,
                                const google::protobuf::MessageLite* message) {
    IPCEncoder encoder = forResponse(memberId, sequence);
    if (message) {
        encoder.addMessage(*message);
    }
    return encoder.encode(out);
}

bool IPCEncoder::encodeAttach(std::string& out, std::uint32_t eventId) {
    return IPCEncoder(eventId, IPC::Packet::NATURE_ATTACH).encode(out);
}

bool IPCEncoder::encodeAttached(std::string& out, std::uint32_t eventId) {
    return IPCEncoder(eventId, IPC::Packet::NATURE_ATTACHED).encode(out);
}

bool IPCEncoder::encodeAttachError(std::string& out, std::uint32_t eventId) {
    return IPCEncoder(eventId, IPC::Packet::NATURE_ATTACH_ERROR).encode(out);
}

}  // namespace qo::base::ipc
