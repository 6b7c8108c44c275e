#pragma once

#include <boost/asio/ip/tcp.hpp>

#include <array>
#include <atomic>
#include <chrono>
#include <cstddef>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace qo::base::ipc {

/// An open TCP connection of one of the two adapters: hands on the bytes that arrive, and writes those it is given,
/// each piece whole and in order. send() is thread-safe; everything else belongs to the adapter's thread.
class SocketConnection : public std::enable_shared_from_this<SocketConnection> {
public:
    using Received = std::function<bool(std::string_view data)>;  // false ends the reading
    using Ended = std::function<void()>;

    /// Whether send() queues the bytes, or waits until the operating system has taken them.
    enum class Sending { queued, blocking };

    /// A blocking send that takes longer ends the connection.
    static constexpr std::chrono::seconds blockingTimeout{1};

    /// `queueLimit` is the number of pieces that may wait for a slow peer; send() refuses more.
    SocketConnection(boost::asio::ip::tcp::socket socket, std::size_t queueLimit, Sending sending);

    /// Starts reading. `ended` is called when the connection is of no more use: call shutDown() then.
    void start(Received received, Ended ended);

    /// No callback comes afterwards. Queued bytes are lost.
    boost::system::error_code shutDown();

    /// Connections that send the same bytes share them.
    bool send(std::shared_ptr<const std::string> bytes);

    /// Whether queued bytes haven't reached the operating system yet.
    bool isWriting() const;

    /// Whether a blocking send has timed out.
    bool hasStalled() const { return m_HasStalled; }

private:
    void read();
    void handleRead(const boost::system::error_code& error, std::size_t length);
    void writeQueued();
    bool sendBlocking(std::string_view bytes);
    void abandon();

    /// Closed only by the destructor: another thread may still be in a blocking send.
    boost::asio::ip::tcp::socket m_Socket;
    const std::size_t m_QueueLimit;
    const Sending m_Sending;
    std::atomic<bool> m_HasStalled = false;

    // The adapter's thread alone.
    Received m_Received;
    Ended m_Ended;
    bool m_IsShutDown = false;
    std::array<char, 2048> m_ReadBuffer;

    using Pieces = std::vector<std::shared_ptr<const std::string>>;

    mutable std::mutex m_Mutex;    // guards what follows, and serialises blocking sends
    Pieces m_Queued;               // not yet given to the socket
    std::size_t m_QueuedSize = 0;  // of all of them, in bytes
    Pieces m_Writing;              // changed only while no write is in flight
    bool m_IsWriting = false;
};

}  // namespace qo::base::ipc
