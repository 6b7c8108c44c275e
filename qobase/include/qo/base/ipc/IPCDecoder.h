#pragma once

#include <cstddef>
#include <functional>
#include <string>
#include <string_view>

namespace IPC {
class Packet;
}

namespace qo::base::ipc {

/// Finds the messages, framed as IPC.proto describes, in the bytes of one connection. What lies between frames is
/// skipped. Used by one thread at a time.
class IPCDecoder {
public:
    static constexpr std::size_t maxPacketSize = 1000;
    static constexpr std::size_t maxDataSize = 65535;

    /// data: the items, there only during the call.
    using Handler = std::function<void(const IPC::Packet& packet, std::string_view data)>;

    /// received: the next bytes of the stream, cut anywhere. Calls the handler for each message that they complete.
    /// False when a message is longer than the limits above: the connection is of no use any more.
    bool decode(std::string_view received, const Handler& handler);

private:
    enum class Next { search, wait, giveUp };
    static Next takeMessage(std::string_view& bytes, const Handler& handler);

    std::string m_Rest;  // what the last bytes left unfinished
};

}  // namespace qo::base::ipc
