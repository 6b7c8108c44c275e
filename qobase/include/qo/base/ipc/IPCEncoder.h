#pragma once

#include <qo/base/ipc/IPCDescription.h>

#include <IPC.pb.h>

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace qo::base::ipc {

class IPCDecoder;

/// Builds the frame of one message, as IPC.proto describes it. Use it from one thread at a time.
///
///     IPCEncoder encoder = IPCEncoder::forRequest(request, 1);
///     encoder.addString("volume");
///     encoder.addUInt32(11);
///     client.send(encoder);
class IPCEncoder {
public:
    /// The limit of a frame's header, which holds the items' descriptions: some 120 fit.
    static constexpr std::size_t maxPacketSize = 1000;

    /// A sequence of 0 isn't written.
    IPCEncoder(std::uint32_t memberId, IPC::Packet::Nature nature, std::uint32_t sequence = 0);

    static IPCEncoder forRequest(const IPCRequest& request, std::uint32_t sequence);
    static IPCEncoder forResponse(const IPCRequest& request, std::uint32_t sequence);
    static IPCEncoder forResponse(std::uint32_t memberId, std::uint32_t sequence);
    /// Answers the request that the decoder is dispatching.
    static IPCEncoder forResponse(const IPCDecoder& decoder);
    static IPCEncoder forEvent(const IPCEvent& event);

    /// Describes every further item with its type, so that the receiver can't read it as another. Otherwise only items
    /// that need a size or a count are described.
    void useTypedMode() { m_IsCompact = false; }

    void addBytes(std::string_view bytes);
    void addChar(char value);
    void addByte(std::uint8_t value);
    /// An integer, or the bits of a double.
    void addFixed64(std::uint64_t value);
    /// The text ends at its first NUL.
    void addString(std::string_view text);
    void addInt32(std::int32_t value);
    void addUInt32(std::uint32_t value);
    void addUInt32List(const std::vector<std::uint32_t>& values);
    /// If the message can't be serialised, encode() fails.
    void addMessage(const google::protobuf::MessageLite& message);

    std::uint32_t getMemberId() const { return m_Packet.member_id(); }

    /// Appends the frame to `out`. On failure, logs the reason and appends nothing.
    bool encode(std::string& out) const;

    // Whole frames in one step, with the result of encode().
    static bool encodeRequestError(std::string& out, std::uint32_t memberId, std::uint32_t sequence);
    static bool encodeResponse(std::string& out, std::uint32_t memberId, std::uint32_t sequence,
                               const google::protobuf::MessageLite* message = nullptr);
    static bool encodeAttach(std::string& out, std::uint32_t eventId);
    static bool encodeAttached(std::string& out, std::uint32_t eventId);
    static bool encodeAttachError(std::string& out, std::uint32_t eventId);

private:
    void addItem(IPC::DataDescription::Type type, std::string_view bytes, bool withSize = false,
                 std::optional<std::size_t> count = {});

    IPC::Packet m_Packet;
    std::string m_Data;
    bool m_IsOk = true;
    bool m_IsCompact = true;
};

}  // namespace qo::base::ipc
