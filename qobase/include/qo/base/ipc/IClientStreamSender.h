#pragma once

#include <string>

namespace qo::base::ipc {

/// The sending side of a byte stream to one server. Thread-safe.
class IClientStreamSender {
public:
    /// Sends the bytes in one piece, after all earlier ones. False if they are lost.
    virtual bool send(std::string bytes) = 0;

protected:
    ~IClientStreamSender() = default;
};

}  // namespace qo::base::ipc
