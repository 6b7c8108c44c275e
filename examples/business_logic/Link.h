#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

namespace sample {

/// Names one connection. No number is used twice in a process; 0 names none.
using Connection = std::uint32_t;

/// The WebSocket below the business logic: text messages to and from any number of peers, over plain TCP.
/// A link runs an event loop on a thread of its own, and calls its events there. Destroying it says goodbye to every
/// peer and takes milliseconds, at most a fifth of a second with a peer that doesn't react; it must not be done from an
/// event. All else may be called from any thread, and texts that one thread sends to one connection leave in order.
class Link {
public:
    struct Events {
        std::function<void(Connection)> opened;
        std::function<void(Connection, std::string text)> received;
        std::function<void(Connection)> closed;
    };

    /// Accepts peers of this machine. Port 0 takes any free one. Null when the port can't be had.
    static std::unique_ptr<Link> listen(std::uint16_t port, Events events);

    /// Keeps one connection to `url` ("ws://host:port"), and tries again ten times a second while there is none. Null
    /// when that is no such URL.
    static std::unique_ptr<Link> connectTo(const std::string& url, Events events);

    virtual ~Link() = default;

    /// The port it listens on, 0 for a link that connects.
    virtual std::uint16_t port() const = 0;

    virtual void send(Connection connection, std::string text) = 0;

    /// Ends a connection after what was sent before, with the closing handshake.
    virtual void close(Connection connection) = 0;

    /// Ends a connection without a word, as when this process dies.
    virtual void drop(Connection connection) = 0;
};

}  // namespace sample
