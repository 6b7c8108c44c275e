/*
 * Runs one TCP socket: a chain of asynchronous reads passes incoming bytes on, while send() either
 * blocks on the socket or queues pieces that writeQueued() writes in batches, one batch at a time.
 * A failed batch or a blocking send that times out reports no end itself: it shuts the socket
 * down, the pending read ends, and handleRead() calls m_Ended. The asynchronous handlers hold a
 * shared pointer to the connection, so it lives until the last one has run.
 */
#include "SocketConnection.h"

#include <boost/asio/buffer.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/write.hpp>
#include <poll.h>
#include <sys/socket.h>

#include <cerrno>
#include <utility>

namespace qo::base::ipc {

namespace {

/// Twice what a LogContentQueue hands over at once.
constexpr std::size_t maxQueuedSize = 32 * 1024 * 1024;

}  // namespace

SocketConnection::SocketConnection(boost::asio::ip::tcp::socket socket, std::size_t queueLimit, Sending sending)
    : m_Socket(std::move(socket)),
      m_QueueLimit(queueLimit),
      m_Sending(sending) {}

void SocketConnection::start(Received received, Ended ended) {
    m_Received = std::move(received);
    m_Ended = std::move(ended);
    boost::system::error_code ignored;
    m_Socket.set_option(boost::asio::socket_base::keep_alive(true), ignored);  // or a peer without power stays for good
    read();
}

void SocketConnection::read() {
    m_Socket.async_read_some(boost::asio::buffer(m_ReadBuffer),
                             [self = shared_from_this()](const boost::system::error_code& error, std::size_t length) {
                                 self->handleRead(error, length);
                             });
}

void SocketConnection::handleRead(const boost::system::error_code& error, std::size_t length) {
    // shutDown() cancels the read, but its handler still comes, with an error; without this check
    // it would call m_Ended after all.
    if (m_IsShutDown) {
        return;
    }
    bool goesOn = false;
    try {
        goesOn = !error && m_Received({m_ReadBuffer.data(), length});
    } catch (...) {
        read();  // the event loop logs the exception; the connection stays
        throw;
    }
    if (goesOn) {
        read();
    } else {
        m_Ended();
    }
}

boost::system::error_code SocketConnection::shutDown() {
    m_IsShutDown = true;
    boost::system::error_code error;
    m_Socket.cancel(error);
    m_Socket.shutdown(boost::asio::ip::tcp::socket::shutdown_both, error);
    return error;
}

// From any thread: the pending read ends, and reports the end on the adapter's thread.
void SocketConnection::abandon() {
    ::shutdown(m_Socket.native_handle(), SHUT_RDWR);
}

bool SocketConnection::isWriting() const {
    if (m_Sending == Sending::blocking) {
        return false;
    }
    const std::lock_guard lock(m_Mutex);
    return m_IsWriting;
}

bool SocketConnection::send(std::shared_ptr<const std::string> bytes) {
    if (m_Sending == Sending::blocking) {
        return sendBlocking(*bytes);
    }
    const std::lock_guard lock(m_Mutex);
    // Pieces being written count towards the number but not towards the size. With a limit of 3,
    // two in m_Writing and one in m_Queued refuse the next. With 31 MiB queued, a piece of 2 MiB
    // is refused, as 33 exceeds 32.
    if (m_Queued.size() + m_Writing.size() >= m_QueueLimit || m_QueuedSize + bytes->size() > maxQueuedSize) {
        return false;
    }
    m_QueuedSize += bytes->size();
    m_Queued.push_back(std::move(bytes));
    if (!m_IsWriting) {
        m_IsWriting = true;
        // Posted, because the asynchronous writes belong to the adapter's thread. Later pieces
        // just join the queue, for the running write picks them up when it is done.
        boost::asio::post(m_Socket.get_executor(), [self = shared_from_this()] { self->writeQueued(); });
    }
    return true;
}

// Asio's own blocking write has no time-out.
bool SocketConnection::sendBlocking(std::string_view bytes) {
    using namespace std::chrono;
    const std::lock_guard lock(m_Mutex);
    // Counted from here, so the time spent waiting for another sender's lock isn't deducted from
    // this one's second.
    const auto deadline = steady_clock::now() + blockingTimeout;
    pollfd socket{m_Socket.native_handle(), POLLOUT, 0};
    while (!bytes.empty()) {
        const ssize_t sent = ::send(socket.fd, bytes.data(), bytes.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
        if (sent >= 0) {
            bytes.remove_prefix(static_cast<std::size_t>(sent));
            continue;
        }
        if (errno != EAGAIN) {
            return false;
        }
        // Rounded up: 0.4 ms left become 1 ms, where cutting off would give 0 and end the send
        // early.
        const milliseconds left = ceil<milliseconds>(deadline - steady_clock::now());
        if (left.count() <= 0) {
            // The peer may have half a piece, and every further send would wait as long.
            m_HasStalled = true;
            abandon();
            return false;
        }
        ::poll(&socket, 1, static_cast<int>(left.count()));
    }
    return true;
}

void SocketConnection::writeQueued() {
    std::vector<boost::asio::const_buffer> buffers;
    {
        const std::lock_guard lock(m_Mutex);
        // No write is in flight here, so no buffer refers to these pieces any more.
        m_Writing.clear();
        m_Writing.swap(m_Queued);
        m_QueuedSize = 0;
        // Decided under the same lock that empties the queue; otherwise a piece could be queued
        // just as the writing stops, and nobody would write it.
        m_IsWriting = !m_Writing.empty();
        if (!m_IsWriting) {
            return;
        }
        for (const auto& bytes : m_Writing) {
            buffers.push_back(boost::asio::buffer(*bytes));
        }
    }
    boost::asio::async_write(m_Socket, buffers,
                             [self = shared_from_this()](const boost::system::error_code& error, std::size_t) {
                                 if (error) {
                                     self->abandon();
                                 } else {
                                     self->writeQueued();
                                 }
                             });
}

}  // namespace qo::base::ipc
