#pragma once

#include <qo/base/log/Context.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/steady_timer.hpp>

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <typeinfo>

namespace qo::base::ipc {

class SocketConnection;

/// Keeps one outgoing TCP connection alive, on a thread of its own, from start() to its destruction: after a failure or
/// a lost connection it tries again a second later. What the peer sends is dropped.
///
///     auto adapter = SocketClientAdapter::create(typeid(Owner), "localhost", 3490);
///     adapter->start([] { /* connected, on the adapter's thread */ });
///     adapter->send(bytes);  // from any thread
class SocketClientAdapter {
public:
    /// queueLimit: the most sends that wait for a peer that doesn't read.
    /// Null when the system has no resources for it; the reason is logged under the owner's name.
    static std::unique_ptr<SocketClientAdapter> create(const std::type_info& owner, const std::string& host,
                                                       std::uint16_t port, std::size_t queueLimit);
    ~SocketClientAdapter();

    void start(std::function<void()> connected);

    bool isConnected() const;

    /// Never waits. False when there is no connection or too much is waiting; the bytes are lost then.
    bool send(std::string bytes);

private:
    SocketClientAdapter(const log::ContextStandard& log, const std::string& host, std::uint16_t port,
                        std::size_t queueLimit);

    void connect();
    void connected();
    void retryLater();
    void setConnection(std::shared_ptr<SocketConnection> connection);
    std::shared_ptr<SocketConnection> getConnection() const;

    const log::ContextStandard m_Log;
    const std::string m_Host;
    const std::uint16_t m_Port;
    const std::size_t m_QueueLimit;

    /// Used by the adapter's thread alone once it runs.
    std::function<void()> m_Connected;
    unsigned m_Attempts = 0;  // since the last connection
    boost::asio::io_context m_EventLoop;
    boost::asio::ip::tcp::socket m_Connecting;
    boost::asio::steady_timer m_RetryTimer;

    mutable std::mutex m_Mutex;                      // guards m_Connection
    std::shared_ptr<SocketConnection> m_Connection;  // null while there is none

    std::thread m_Thread;
};

}  // namespace qo::base::ipc
