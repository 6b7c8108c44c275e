#pragma once

#include <string>

namespace qo::base::ipc {

/// The sending side of the byte streams to a server's clients. Thread-safe.
class IServerStreamSender {
public:
    /// Sends the bytes in one piece, after all earlier ones. They are lost if the client has gone or doesn't read.
    virtual void send(unsigned client, std::string bytes) = 0;

protected:
    ~IServerStreamSender() = default;
};

}  // namespace qo::base::ipc
