#pragma once

#include <boost/asio/ip/tcp.hpp>

#include <array>
#include <cstddef>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace qo::base::ipc {

/// An open TCP connection of one of the two adapters: hands on the bytes that arrive, and writes those it is given,
/// each piece whole and in order. Reading and the callbacks run on the adapter's thread; send() may be called from any
/// thread.
class SocketConnection : public std::enable_shared_from_this<SocketConnection> {
public:
    using Received = std::function<bool(std::string_view data)>;  // false ends the connection
    using Closed = std::function<void()>;

    /// What sending does with the calling thread: let it go on while the bytes wait in a queue, or hold it until the
    /// peer's side has taken them.
    enum class Sending { queued, blocking };

    /// queueLimit: the most pieces that wait for a peer that doesn't read; what comes on top is refused.
    SocketConnection(boost::asio::ip::tcp::socket socket, std::size_t queueLimit, Sending sending);

    /// closed is called once, when the peer has gone or received has returned false.
    void start(Received received, Closed closed);

    bool send(std::string bytes);

private:
    void read();
    void shutDown();  // ends the reading, and with it the connection
    void writeQueued();
    bool sendBlocking(const std::string& bytes);

    /// Shut down by the adapter's thread, closed by whoever is the last to let go: a blocked sender may still be in it.
    boost::asio::ip::tcp::socket m_Socket;
    const std::size_t m_QueueLimit;
    const Sending m_Sending;

    /// Used by the adapter's thread alone.
    Received m_Received;
    Closed m_Closed;
    std::array<char, 2048> m_ReadBuffer;

    std::mutex m_Mutex;                  // guards what follows, and a blocking write
    std::vector<std::string> m_Queued;   // not yet given to the socket
    std::size_t m_QueuedSize = 0;        // of all of them, in bytes
    std::vector<std::string> m_Writing;  // changed only while no write is in flight
    bool m_IsWriting = false;
};

}  // namespace qo::base::ipc
