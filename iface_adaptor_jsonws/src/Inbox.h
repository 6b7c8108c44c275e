#pragma once

#include <qo/iface/adaptor/jsonws/IEndpoint.h>

#include <condition_variable>
#include <cstddef>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace qo::iface::adaptor::jsonws {

/// What happens at the endpoints, on its way to the task's agent. Keeps the order, wakes the agent once for a batch,
/// and holds an endpoint's thread back while the agent can't follow.
class Inbox final : public IConnectionUser {
public:
    struct Event {
        enum class Kind { Opened, Text, Closed };
        Kind kind;
        ConnectionId connection;
        std::shared_ptr<IMessageQueue> queue;  // of an opened connection
        std::string text;
    };

    /// After `wake` somebody has to take the events, and then to call endBatch.
    explicit Inbox(std::function<void()> wake) : m_Wake(std::move(wake)) {}

    ConnectionId connectionOpened(std::shared_ptr<IMessageQueue> queue) override;
    void textReceived(ConnectionId connection, std::string text) override;
    void connectionClosed(ConnectionId connection) override;

    std::vector<Event> take();
    void endBatch();

    /// Drops all events, those to come as well, and lets waiting threads go.
    void close();

private:
    static constexpr std::size_t Capacity = 32 * 1024 * 1024;  // bytes; one message may exceed it

    void push(Event event);

    const std::function<void()> m_Wake;

    std::mutex m_Mutex;  // guards what follows
    std::condition_variable m_Digested;
    ConnectionId m_LastConnection = 0;
    std::vector<Event> m_Events;
    std::size_t m_Size = 0;
    bool m_IsAwake = false;  // somebody takes the events, or will
    bool m_Closed = false;
};

}  // namespace qo::iface::adaptor::jsonws
