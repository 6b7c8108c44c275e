#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

namespace qo::iface::adaptor::jsonws {

/// Names one connection, counted from 1. No number is used twice while a task lives; 0 names none.
using ConnectionId = std::uint32_t;

/// One connection, as its user sees it. Thread-safe, and harmless after the connection has closed.
class IMessageQueue {
public:
    /// Sends the text as one message; never waits for the peer. Texts leave in the order of these calls. After the
    /// connection has closed they are dropped.
    virtual void push(std::string text) = 0;

    /// Makes the endpoint ask IConnectionUser::mayRead again.
    virtual void resumeReading() = 0;

protected:
    ~IMessageQueue() = default;
};

/// Callbacks of an endpoint, on its thread. Return soon: all its connections wait meanwhile.
class IConnectionUser {
public:
    /// Returns the number by which the other callbacks name this connection. If it throws, the connection is closed,
    /// and none of the others is called for it.
    virtual ConnectionId connectionOpened(std::shared_ptr<IMessageQueue> queue) = 0;
    virtual void textReceived(ConnectionId connection, std::string text) = 0;
    virtual void connectionClosed(ConnectionId connection) = 0;

    /// Asked before each read from the socket. After false nothing is read until the question is asked again: on
    /// IMessageQueue::resumeReading, and once in each EndpointLimits::checkInterval.
    virtual bool mayRead(ConnectionId connection) = 0;

protected:
    ~IConnectionUser() = default;
};

/// What peers may cost. The connection that exceeds a bound on memory is closed; for a common bound, that is the one
/// that holds most.
struct EndpointLimits {
    std::size_t connections = 64;                    // of one server, those in their handshake included
    std::size_t unsentOfOne = 64 * 1024 * 1024;      // bytes of memory; one more message passes, however large
    std::size_t unsentOfAll = 96 * 1024 * 1024;      // of all connections of the process
    std::size_t unfinishedOfAll = 96 * 1024 * 1024;  // messages that have arrived in part, at one endpoint

    /// A peer that gave no sign of life since the last check gets a ping. After five such checks it counts as dead.
    std::chrono::milliseconds checkInterval{2500};
};

/// A source of WebSocket connections over plain TCP, with an event loop on a thread of its own. Nothing that a peer
/// does ends it. The destructor says goodbye to the peers and joins the thread: don't block a callback then. Call it
/// from one thread, the owner's.
class IEndpoint {
public:
    virtual ~IEndpoint() = default;

    /// False when it can't do its work; the log says why.
    virtual bool start() = 0;

    /// The port where peers can connect, known after the start; 0 for an endpoint that connects to others.
    virtual std::uint16_t port() const { return 0; }
};

/// Accepts peers on all IPv4 addresses. Port 0 takes any free one. The user must outlive the endpoint.
std::unique_ptr<IEndpoint> makeWebsocketServer(IConnectionUser& user, std::uint16_t port,
                                               const EndpointLimits& limits = {});

/// Keeps one connection to the URL and tries again every second while there is none.
std::unique_ptr<IEndpoint> makeWebsocketClient(IConnectionUser& user, const std::string& url,
                                               const EndpointLimits& limits = {});

}  // namespace qo::iface::adaptor::jsonws
