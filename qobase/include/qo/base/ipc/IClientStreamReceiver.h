#pragma once

#include <string_view>

namespace qo::base::ipc {

/// Callbacks of a SocketClientAdapter, all on its thread.
class IClientStreamReceiver {
public:
    virtual void connected() = 0;

    /// `data` is the next part of the stream, cut anywhere. Return false to close the connection.
    virtual bool receive(std::string_view data) = 0;

    /// Called once after each connection, except from the adapter's destructor.
    virtual void disconnected() = 0;

protected:
    ~IClientStreamReceiver() = default;
};

}  // namespace qo::base::ipc
