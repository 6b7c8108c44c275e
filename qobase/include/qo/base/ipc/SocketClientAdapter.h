#pragma once

#include <qo/base/ipc/EventLoop.h>
#include <qo/base/ipc/IClientStreamReceiver.h>
#include <qo/base/ipc/IClientStreamSender.h>
#include <qo/base/ipc/NameLookup.h>
#include <qo/base/log/Context.h>
#include <qo/base/log/Limiter.h>

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/steady_timer.hpp>

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <typeinfo>

namespace qo::base::ipc {

class SocketConnection;

/// Keeps one outgoing TCP connection alive, on a thread of its own: after a failed attempt or a lost connection it
/// tries again a second later.
///
///     auto adapter = SocketClientAdapter::create(typeid(Owner), "localhost", 3490);
///     adapter->setReceiver(&receiver);  // an IClientStreamReceiver
///     adapter->start();
///     adapter->send("hello");  // false until receiver.connected()
///
/// send, flush and isRunning are thread-safe. Call the rest from one thread at a time, and not from the receiver's
/// callbacks.
class SocketClientAdapter final : public IClientStreamSender {
public:
    /// `queueLimit` is the number of sends that may wait for a slow peer. Null if the system has no resources left; the
    /// reason is logged under the owner's name.
    static std::unique_ptr<SocketClientAdapter> create(const std::type_info& owner, const std::string& host,
                                                       std::uint16_t port, std::size_t queueLimit = 5000);

    /// Stops without a further callback.
    ~SocketClientAdapter();

    /// Keep the receiver alive until the adapter has stopped.
    void setReceiver(IClientStreamReceiver* receiver) { m_Receiver = receiver; }

    void start();

    /// Closes the connection and joins the thread; what waits to be sent is lost. start() may follow.
    void stop();

    /// Waits, for `timeout` at most, until the operating system has taken all that was sent. Without a connection it
    /// waits for one more attempt, and for what the receiver sends when that succeeds.
    void flush(std::chrono::milliseconds timeout);

    /// True while there is a connection.
    bool isRunning() const;

    /// Never waits. False if there is no connection or too much is waiting.
    bool send(std::string bytes) override;

private:
    SocketClientAdapter(const log::ContextStandard& log, const std::string& host, std::uint16_t port,
                        std::size_t queueLimit);

    void resolveAndConnect();
    void connect();
    void connected();
    void disconnect();
    void retryLater();
    std::shared_ptr<SocketConnection> exchangeConnection(std::shared_ptr<SocketConnection> connection);
    std::shared_ptr<SocketConnection> connection() const;

    const log::ContextStandard m_Log;
    const std::string m_Host;
    const std::uint16_t m_Port;
    const std::size_t m_QueueLimit;
    std::atomic<IClientStreamReceiver*> m_Receiver = nullptr;
    bool m_IsStarted = false;
    EventLoop m_EventLoop;

    // The adapter's thread alone.
    enum class State { stopped, connecting, connected, pausing } m_State = State::stopped;
    struct Limiters {
        log::LimitExponentially attempts;
        log::LimitExponentially failures;
    };
    std::optional<Limiters> m_Limiters;  // new for each outage
    std::optional<NameLookup> m_Lookup;
    NameLookup::Addresses m_Endpoints;
    boost::asio::ip::tcp::socket m_Connecting;
    boost::asio::steady_timer m_RetryTimer;

    mutable std::mutex m_Mutex;                      // guards m_Connection
    std::shared_ptr<SocketConnection> m_Connection;  // null while there is none
};

}  // namespace qo::base::ipc
