#pragma once

#include <qo/base/ipc/IPCDescription.h>
#include <qo/base/log/Context.h>
#include <qo/base/log/Limiter.h>

#include <IPC.pb.h>

#include <cstddef>
#include <cstdint>
#include <exception>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace qo::base::ipc {

class IPCDecoder;

/// Callbacks of a decoder for the messages that a server gets.
class IIPCServer {
public:
    virtual void onAttach(IPCDecoder& decoder) = 0;
    virtual void onRequest(IPCDecoder& decoder) = 0;

protected:
    ~IIPCServer() = default;
};

/// Callbacks of a decoder for the messages that a client gets.
class IIPCClient {
public:
    virtual void onEvent(IPCDecoder& decoder) = 0;
    virtual void onAttached(IPCDecoder& decoder) = 0;
    virtual void onAttachError(IPCDecoder& decoder) = 0;
    virtual void onRequestError(IPCDecoder& decoder) = 0;
    virtual void onResponse(IPCDecoder& decoder) = 0;

protected:
    ~IIPCClient() = default;
};

/// Finds the messages, framed as IPC.proto describes, in the bytes of one connection, and dispatches each to a handler.
/// The handler reads the items in the order in which they were added:
///
///     std::string name;
///     std::uint32_t value = 0;
///     const bool isValid = decoder.isMember(request) && decoder.readString(name) && decoder.readUInt32(value);
///
/// Use it from one thread at a time.
class IPCDecoder {
public:
    static constexpr std::size_t defaultMaxDataSize = 16 * 1024 * 1024;

    /// Keep the handlers alive as long as the decoder. Messages for a null handler are dropped. `maxDataSize` limits
    /// the bytes of one message's items, and so the memory that a peer can take.
    IPCDecoder(IIPCServer* server, IIPCClient* client, std::size_t maxDataSize = defaultMaxDataSize);

    /// Takes the next part of the stream, cut anywhere, and dispatches the messages that it completes. Skips what lies
    /// between frames. False if a frame exceeds a limit: close the connection then. Don't call it from a handler.
    /// If handlers throw, all messages are dispatched all the same, and then the first exception is passed on.
    bool decode(std::string_view received);

    /// Forgets an unfinished frame, for a new connection.
    void reset();

    // Call what follows from a handler only.

    const IPC::Packet& getPacket() const { return m_Packet; }
    bool isMember(const IPCRequest& request) const { return m_Packet.member_id() == request.id; }
    bool isMember(const IPCEvent& event) const { return m_Packet.member_id() == event.id; }

    // Each reader takes the next item. False if there is none, or if it is cut short or described with another type.

    /// True, with the message untouched, if the item or the whole data is empty.
    bool readMessage(google::protobuf::MessageLite& message);
    bool readString(std::string& text);
    /// Appends.
    bool readBytes(std::string& bytes);
    bool readChar(char& value);
    /// Reads a char; all but 0 are true.
    bool readBool(bool& value);
    bool readByte(std::uint8_t& value);
    bool readFixed64(std::uint64_t& value);
    bool readInt32(std::int32_t& value);
    bool readUInt32(std::uint32_t& value);
    /// Appends.
    bool readUInt32List(std::vector<std::uint32_t>& values);

private:
    enum class Next { search, wait, giveUp };
    struct Item {
        std::string_view bytes;
        std::uint32_t count;
    };

    Next takeFrame(std::exception_ptr& firstFailure);
    void dispatch(std::string_view data);
    std::optional<Item> takeItem(IPC::DataDescription::Type type, bool isOneByte = false);
    bool readOneByte(IPC::DataDescription::Type type, char& value);
    bool readVarint(IPC::DataDescription::Type type, std::uint32_t& value);

    const log::ContextStandard m_Log{typeid(IPCDecoder)};
    log::LimitExponentially m_Limiter;
    IIPCServer* const m_Server;
    IIPCClient* const m_Client;
    const std::size_t m_MaxDataSize;

    std::string m_Buffer;
    std::string_view m_Undecoded;  // the end of m_Buffer

    // The message that is being dispatched.
    IPC::Packet m_Packet;
    std::string_view m_Unread;  // of its data, in m_Buffer
    std::uint32_t m_NextItem = 0;
    int m_NextDescription = 0;
};

}  // namespace qo::base::ipc
