#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

namespace sample {

/// Identifies a connection. Numbers are never reused within a process, and 0 means no connection.
using Connection = std::uint32_t;

/// The business logic's WebSocket transport: it exchanges text messages with any number of peers over plain TCP.
///
/// A link runs an event loop on its own thread, and calls the event handlers there. The destructor closes every
/// connection with a handshake, and waits at most 200 ms for a peer that doesn't respond. Don't destroy a link from an
/// event handler. All other functions are thread-safe, and messages from one thread to one connection stay in order.
class Link {
public:
    struct Events {
        std::function<void(Connection)> opened;
        std::function<void(Connection, std::string text)> received;
        std::function<void(Connection)> closed;
    };

    /// Accepts peers on this machine only. Port 0 picks a free port. Returns null if the port can't be opened.
    static std::unique_ptr<Link> listen(std::uint16_t port, Events events);

    /// Maintains one connection to `url` ("ws://host:port"), retrying ten times a second while there is none. Returns
    /// null if the URL doesn't have that form.
    static std::unique_ptr<Link> connectTo(const std::string& url, Events events);

    virtual ~Link() = default;

    /// Returns the listening port, or 0 for a link that connects.
    virtual std::uint16_t port() const = 0;

    virtual void send(Connection connection, std::string text) = 0;

    /// Sends the pending messages, and then closes the connection with the closing handshake.
    virtual void close(Connection connection) = 0;

    /// Closes a connection without a handshake, as if this process had died.
    virtual void drop(Connection connection) = 0;
};

}  // namespace sample
