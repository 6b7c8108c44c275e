#pragma once

#include <string_view>

namespace qo::base::ipc {

/// What the owner of a SocketServerAdapter is told, on the adapter's thread. Connections are numbered; no number
/// returns.
class IServerStreamReceiver {
public:
    virtual void clientConnected(unsigned client) = 0;

    /// data: the next bytes of the stream, cut anywhere. False ends the connection.
    virtual bool receive(unsigned client, std::string_view data) = 0;

    virtual void clientDisconnected(unsigned client) = 0;

protected:
    ~IServerStreamReceiver() = default;
};

}  // namespace qo::base::ipc
