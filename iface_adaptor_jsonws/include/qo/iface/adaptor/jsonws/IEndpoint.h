#pragma once

#include <cstdint>
#include <memory>
#include <string>

namespace qo::iface::adaptor::jsonws {

/// Names one connection, counted from 1. No number is used twice while a task lives; 0 names none.
using ConnectionId = std::uint32_t;

/// The outgoing side of one connection.
class IMessageQueue {
public:
    /// Sends the text as one message, soon: texts of one thread leave in their order. What is pushed after the
    /// connection has closed is dropped. From any thread.
    virtual void push(std::string text) = 0;

protected:
    ~IMessageQueue() = default;
};

/// Who uses the connections of an endpoint. All is called on the endpoint's own thread. While it is at work, the peers
/// have to wait, so that nobody can send more than is digested.
class IConnectionUser {
public:
    /// Gives the number by which the other calls name this connection.
    virtual ConnectionId connectionOpened(std::shared_ptr<IMessageQueue> queue) = 0;
    virtual void textReceived(ConnectionId connection, std::string text) = 0;
    virtual void connectionClosed(ConnectionId connection) = 0;

protected:
    ~IConnectionUser() = default;
};

/// A source of WebSocket connections over plain TCP, with an event loop on a thread of its own. Nothing that a peer
/// does ends it. Destroying it says goodbye to the peers and ends the thread; the user must not hold that thread any
/// longer by then. One thread, the owner's, makes these calls.
class IEndpoint {
public:
    virtual ~IEndpoint() = default;

    /// False when it can't do its work; the log says why.
    virtual bool start() = 0;

    /// The port where peers can connect, known after the start; 0 for an endpoint that connects to others.
    virtual std::uint16_t port() const { return 0; }
};

/// Accepts any number of peers on all IPv4 addresses. Port 0 takes any free one. The user must outlive the endpoint.
std::unique_ptr<IEndpoint> makeWebsocketServer(IConnectionUser& user, std::uint16_t port);

/// Keeps one connection to the URL and tries again every second while there is none.
std::unique_ptr<IEndpoint> makeWebsocketClient(IConnectionUser& user, const std::string& url);

}  // namespace qo::iface::adaptor::jsonws
