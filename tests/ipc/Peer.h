#pragma once

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>

#include <cstdint>
#include <string>
#include <thread>

namespace qo::base::ipc {

inline boost::asio::io_context peerContext;  // never runs: peers use blocking calls only

/// Waits on a free loopback port for the connections of a client under test.
class Listener {
public:
    std::uint16_t getPort() const { return m_Acceptor.local_endpoint().port(); }
    boost::asio::ip::tcp::socket accept() { return m_Acceptor.accept(); }

private:
    boost::asio::ip::tcp::acceptor m_Acceptor{peerContext, {boost::asio::ip::address_v4::loopback(), 0}};
};

/// The other end of a connection under test.
class Peer {
public:
    explicit Peer(Listener& listener) : m_Socket(listener.accept()) {}

    explicit Peer(std::uint16_t serverPort) : m_Socket(peerContext) {
        m_Socket.connect({boost::asio::ip::address_v4::loopback(), serverPort});
    }

    void write(const std::string& bytes) { boost::asio::write(m_Socket, boost::asio::buffer(bytes)); }

    std::string read(std::size_t size) {
        std::string bytes(size, '\0');
        boost::asio::read(m_Socket, boost::asio::buffer(bytes));
        return bytes;
    }

    /// What comes until the other side ends the connection.
    std::string readAll() {
        std::string bytes;
        boost::system::error_code end;
        boost::asio::read(m_Socket, boost::asio::dynamic_buffer(bytes), end);
        return bytes;
    }

private:
    boost::asio::ip::tcp::socket m_Socket;
};

template <typename Condition>
void waitUntil(Condition isMet) {
    while (!isMet()) {
        std::this_thread::yield();
    }
}

}  // namespace qo::base::ipc
