#include <qo/base/ipc/IPCDecoder.h>
#include <qo/base/ipc/IPCEncoder.h>

#include <google/protobuf/io/coded_stream.h>

#include <algorithm>

namespace qo::base::ipc {

using google::protobuf::io::CodedInputStream;
using Description = IPC::DataDescription;

namespace {

constexpr std::size_t markSize = 2;
constexpr std::size_t longestVarint = 10;
constexpr std::size_t largestIdleBuffer = 128 * 1024;
constexpr std::size_t cutShort = std::string_view::npos;

/// Removes what lies in front of a start mark. False if there is no whole mark; a first half stays.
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

/// Removes a varint from the front and gives its low 32 bits.
bool takeVarint(std::string_view& bytes, std::uint32_t& value) {
    CodedInputStream input(reinterpret_cast<const std::uint8_t*>(bytes.data()), static_cast<int>(bytes.size()));
    if (!input.ReadVarint32(&value)) {
        return false;
    }
    bytes.remove_prefix(static_cast<std::size_t>(input.CurrentPosition()));
    return true;
}

/// The length of the item at the front of `data`, for one whose description gives none.
std::size_t measure(Description::Type type, std::uint32_t count, std::string_view data) {
    switch (type) {
        case Description::TYPE_BYTE:
            return 1;
        case Description::TYPE_FIXED64:
            return sizeof(std::uint64_t);
        case Description::TYPE_STRING: {
            const std::size_t end = data.find('\0');
            return end == std::string_view::npos ? cutShort : end + 1;
        }
        case Description::TYPE_SINT32:
        case Description::TYPE_UINT32: {
            std::string_view rest = data;
            for (std::uint32_t ignored = 0; count > 0; --count) {
                if (!takeVarint(rest, ignored)) {
                    return cutShort;
                }
            }
            return data.size() - rest.size();
        }
        default:
            return data.size();
    }
}

}  // namespace

IPCDecoder::IPCDecoder(IIPCServer* server, IIPCClient* client, std::size_t maxDataSize)
    : m_Server(server),
      m_Client(client),
      m_MaxDataSize(maxDataSize) {}

bool IPCDecoder::decode(std::string_view received) {
    m_Buffer.erase(0, m_Buffer.size() - m_Undecoded.size());
    m_Undecoded = m_Buffer.append(received);
    Next next = Next::search;
    std::exception_ptr firstFailure;
    while (next == Next::search) {
        next = takeFrame(firstFailure);
    }
    if (next == Next::giveUp || (m_Undecoded.empty() && m_Buffer.capacity() > largestIdleBuffer)) {
        reset();
    }
    if (firstFailure && next != Next::giveUp) {
        std::rethrow_exception(firstFailure);
    }
    return next != Next::giveUp;
}

void IPCDecoder::reset() {
    m_Undecoded = {};
    std::string().swap(m_Buffer);
}

// Leaves m_Undecoded at the start of an unfinished frame, or behind a whole one.
IPCDecoder::Next IPCDecoder::takeFrame(std::exception_ptr& firstFailure) {
    if (!seekMark(m_Undecoded)) {
        return Next::wait;
    }
    std::string_view rest = m_Undecoded.substr(markSize);
    std::uint32_t packetSize = 0;
    if (!takeVarint(rest, packetSize)) {
        return rest.size() < longestVarint ? Next::wait : Next::giveUp;
    }
    if (packetSize > IPCEncoder::maxPacketSize) {
        return Next::giveUp;
    }
    if (rest.size() < packetSize) {
        return Next::wait;
    }
    const bool isPacket = m_Packet.ParseFromArray(rest.data(), static_cast<int>(packetSize));
    rest.remove_prefix(packetSize);
    if (!isPacket) {
        m_Undecoded = rest;
        return Next::search;
    }
    const std::size_t dataSize = m_Packet.data_length();
    if (dataSize > m_MaxDataSize) {
        return Next::giveUp;
    }
    if (rest.size() < dataSize) {
        return Next::wait;
    }
    m_Undecoded = rest.substr(dataSize);
    try {
        dispatch(rest.substr(0, dataSize));
    } catch (...) {  // kept for later: the frames behind this one mustn't wait for bytes that may never come
        firstFailure = firstFailure ? firstFailure : std::current_exception();
    }
    return Next::search;
}

void IPCDecoder::dispatch(std::string_view data) {
    m_Unread = data;
    m_NextItem = 0;
    m_NextDescription = 0;
    const auto call = [this](auto* handler, auto callback) {
        if (handler) {
            (handler->*callback)(*this);
        }
    };
    switch (m_Packet.nature()) {
        case IPC::Packet::NATURE_REQUEST:
            return call(m_Server, &IIPCServer::onRequest);
        case IPC::Packet::NATURE_ATTACH:
            return call(m_Server, &IIPCServer::onAttach);
        case IPC::Packet::NATURE_REQUEST_ERROR:
            return call(m_Client, &IIPCClient::onRequestError);
        case IPC::Packet::NATURE_RESPONSE:
            return call(m_Client, &IIPCClient::onResponse);
        case IPC::Packet::NATURE_EVENT:
            return call(m_Client, &IIPCClient::onEvent);
        case IPC::Packet::NATURE_ATTACHED:
            return call(m_Client, &IIPCClient::onAttached);
        case IPC::Packet::NATURE_ATTACH_ERROR:
            return call(m_Client, &IIPCClient::onAttachError);
        default:
            m_Log.error(&m_Limiter, "not supported nature=%d", m_Packet.nature());
    }
}

// Moves behind the next item, whatever its type. Without a size, TYPE_BYTES is either a char or the rest of the data:
// `isOneByte` says which the reader expects. Encoders write only the char that way.
std::optional<IPCDecoder::Item> IPCDecoder::takeItem(Description::Type type, bool isOneByte) {
    if (m_NextItem >= m_Packet.item_count()) {
        return {};
    }
    const bool isDescribed =
        m_NextDescription < m_Packet.item_size() && m_Packet.item(m_NextDescription).index() == m_NextItem;
    const Description& description = isDescribed ? m_Packet.item(m_NextDescription++) : Description::default_instance();
    ++m_NextItem;

    const Description::Type actual = description.has_type() ? description.type() : type;
    const bool isChar = actual == Description::TYPE_BYTES && (isOneByte || actual != type);
    const std::uint32_t count = description.has_count() ? description.count() : 1;
    const std::size_t size = description.has_size() ? description.size()
                             : isChar               ? 1
                                                    : measure(actual, count, m_Unread);
    const Item item{m_Unread.substr(0, size), count};
    m_Unread.remove_prefix(item.bytes.size());
    if (actual != type || item.bytes.size() < size) {
        return {};
    }
    return item;
}

bool IPCDecoder::readMessage(google::protobuf::MessageLite& message) {
    const auto item = takeItem(Description::TYPE_MESSAGE);
    if (m_Packet.data_length() == 0 || (item && item->bytes.empty())) {
        return true;
    }
    return item && message.ParseFromArray(item->bytes.data(), static_cast<int>(item->bytes.size()));
}

bool IPCDecoder::readString(std::string& text) {
    const auto item = takeItem(Description::TYPE_STRING);
    const std::size_t end = item ? item->bytes.find('\0') : std::string_view::npos;
    if (end == std::string_view::npos) {
        return false;
    }
    text = item->bytes.substr(0, end);
    return true;
}

bool IPCDecoder::readBytes(std::string& bytes) {
    const auto item = takeItem(Description::TYPE_BYTES);
    if (item) {
        bytes += item->bytes;
    }
    return item.has_value();
}

bool IPCDecoder::readOneByte(Description::Type type, char& value) {
    const auto item = takeItem(type, true);
    if (!item || item->bytes.empty()) {
        return false;
    }
    value = item->bytes.front();
    return true;
}

bool IPCDecoder::readChar(char& value) {
    return readOneByte(Description::TYPE_BYTES, value);
}

bool IPCDecoder::readBool(bool& value) {
    char byte = 0;
    if (!readChar(byte)) {
        return false;
    }
    value = byte != 0;
    return true;
}

bool IPCDecoder::readByte(std::uint8_t& value) {
    return readOneByte(Description::TYPE_BYTE, reinterpret_cast<char&>(value));
}

bool IPCDecoder::readFixed64(std::uint64_t& value) {
    const auto item = takeItem(Description::TYPE_FIXED64);
    if (!item || item->bytes.size() < sizeof value) {
        return false;
    }
    CodedInputStream::ReadLittleEndian64FromArray(reinterpret_cast<const std::uint8_t*>(item->bytes.data()), &value);
    return true;
}

bool IPCDecoder::readVarint(Description::Type type, std::uint32_t& value) {
    auto item = takeItem(type);
    return item && takeVarint(item->bytes, value);
}

bool IPCDecoder::readInt32(std::int32_t& value) {
    std::uint32_t zigzag = 0;
    if (!readVarint(Description::TYPE_SINT32, zigzag)) {
        return false;
    }
    value = static_cast<std::int32_t>(zigzag & 1 ? ~(zigzag >> 1) : zigzag >> 1);
    return true;
}

bool IPCDecoder::readUInt32(std::uint32_t& value) {
    return readVarint(Description::TYPE_UINT32, value);
}

bool IPCDecoder::readUInt32List(std::vector<std::uint32_t>& values) {
    auto item = takeItem(Description::TYPE_UINT32);
    if (!item || measure(Description::TYPE_UINT32, item->count, item->bytes) == cutShort) {
        return false;
    }
    for (std::uint32_t index = 0; index < item->count; ++index) {
        takeVarint(item->bytes, values.emplace_back());
    }
    return true;
}

}  // namespace qo::base::ipc
