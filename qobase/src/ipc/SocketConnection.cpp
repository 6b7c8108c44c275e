#include "SocketConnection.h"

#include <boost/asio/buffer.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/write.hpp>

#include <utility>

namespace qo::base::ipc {

namespace {

// Some room beyond what a LogContentQueue hands over at once.
constexpr std::size_t maxQueuedSize = 32 * 1024 * 1024;

}  // namespace

SocketConnection::SocketConnection(boost::asio::ip::tcp::socket socket, std::size_t queueLimit, Sending sending)
    : m_Socket(std::move(socket)),
      m_QueueLimit(queueLimit),
      m_Sending(sending) {
    // Otherwise each read would switch this on by itself, in a word that a blocking write reads on another thread.
    boost::system::error_code ignored;
    m_Socket.native_non_blocking(true, ignored);
}

void SocketConnection::start(Received received, Closed closed) {
    m_Received = std::move(received);
    m_Closed = std::move(closed);
    read();
}

void SocketConnection::read() {
    m_Socket.async_read_some(boost::asio::buffer(m_ReadBuffer),
                             [self = shared_from_this()](const boost::system::error_code& error, std::size_t length) {
                                 if (error || !self->m_Received({self->m_ReadBuffer.data(), length})) {
                                     self->shutDown();
                                     self->m_Closed();
                                 } else {
                                     self->read();
                                 }
                             });
}

void SocketConnection::shutDown() {
    boost::system::error_code ignored;
    m_Socket.shutdown(boost::asio::ip::tcp::socket::shutdown_both, ignored);
}

bool SocketConnection::send(std::string bytes) {
    if (m_Sending == Sending::blocking) {
        return sendBlocking(bytes);
    }
    const std::lock_guard lock(m_Mutex);
    if (m_Queued.size() + m_Writing.size() >= m_QueueLimit || m_QueuedSize + bytes.size() > maxQueuedSize) {
        return false;
    }
    m_QueuedSize += bytes.size();
    m_Queued.push_back(std::move(bytes));
    if (!m_IsWriting) {
        m_IsWriting = true;
        boost::asio::post(m_Socket.get_executor(), [self = shared_from_this()] { self->writeQueued(); });
    }
    return true;
}

bool SocketConnection::sendBlocking(const std::string& bytes) {
    const std::lock_guard lock(m_Mutex);
    boost::system::error_code error;
    boost::asio::write(m_Socket, boost::asio::buffer(bytes), error);
    return !error;
}

void SocketConnection::writeQueued() {
    std::vector<boost::asio::const_buffer> buffers;
    {
        const std::lock_guard lock(m_Mutex);
        m_Writing.clear();
        m_Writing.swap(m_Queued);
        m_QueuedSize = 0;
        m_IsWriting = !m_Writing.empty();
        if (!m_IsWriting) {
            return;
        }
        for (const std::string& bytes : m_Writing) {
            buffers.push_back(boost::asio::buffer(bytes));
        }
    }
    boost::asio::async_write(m_Socket, buffers,
                             [self = shared_from_this()](const boost::system::error_code& error, std::size_t) {
                                 if (error) {
                                     self->shutDown();
                                 } else {
                                     self->writeQueued();
                                 }
                             });
}

}  // namespace qo::base::ipc
