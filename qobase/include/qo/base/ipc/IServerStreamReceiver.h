#pragma once

#include <string_view>

namespace qo::base::ipc {

/// Callbacks of a SocketServerAdapter, all on its thread. Connections are numbered, and no number is used twice.
class IServerStreamReceiver {
public:
    virtual void clientConnected(unsigned client) = 0;

    /// `data` is the next part of the stream, cut anywhere. Return false to close the connection.
    virtual bool receive(unsigned client, std::string_view data) = 0;

    /// Isn't called for the connections that the adapter's stop() closes.
    virtual void clientDisconnected(unsigned client) = 0;

protected:
    ~IServerStreamReceiver() = default;
};

}  // namespace qo::base::ipc
