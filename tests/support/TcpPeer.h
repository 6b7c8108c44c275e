#pragma once

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/write.hpp>
#include <poll.h>

#include <chrono>
#include <cstdint>
#include <stdexcept>
#include <string>

/// Plain TCP on the loopback interface, for the other end of a connection under test. A wait that takes too long
/// throws, which fails the test.
namespace qo::base::ipc {

inline boost::asio::io_context peerContext;  // never runs: peers use blocking calls only
constexpr std::chrono::milliseconds peerPatience{30'000};

inline void waitForInput(int descriptor, const std::string& what) {
    pollfd input{descriptor, POLLIN, 0};
    if (::poll(&input, 1, static_cast<int>(peerPatience.count())) == 0) {
        throw std::runtime_error("waited in vain for " + what);
    }
}

/// Listens on a free port.
class Listener {
public:
    std::uint16_t getPort() const { return m_Acceptor.local_endpoint().port(); }

    boost::asio::ip::tcp::socket accept() {
        waitForInput(m_Acceptor.native_handle(), "a connection");
        return m_Acceptor.accept();
    }

private:
    boost::asio::ip::tcp::acceptor m_Acceptor{peerContext, {boost::asio::ip::address_v4::loopback(), 0}};
};

/// A port for a server under test, which refuses connections until that server listens on it. Nobody else gets it while
/// this object lives. It is bound on all addresses, as the servers are: a port that is free on 127.0.0.1 may still
/// belong to a closing connection of another address.
class ReservedPort {
public:
    ReservedPort() {
        m_Socket.set_option(boost::asio::socket_base::reuse_address(true));
        m_Socket.bind({boost::asio::ip::tcp::v4(), 0});
    }

    std::uint16_t get() const { return m_Socket.local_endpoint().port(); }

private:
    boost::asio::ip::tcp::socket m_Socket{peerContext, boost::asio::ip::tcp::v4()};
};

class Peer {
public:
    explicit Peer(Listener& listener) : m_Socket(listener.accept()) {}

    explicit Peer(std::uint16_t serverPort) : m_Socket(peerContext) {
        m_Socket.connect({boost::asio::ip::address_v4::loopback(), serverPort});
    }

    void write(const std::string& bytes) { boost::asio::write(m_Socket, boost::asio::buffer(bytes)); }

    /// Gives less only if the other side ends the connection.
    std::string read(std::size_t size) {
        std::string bytes;
        for (boost::system::error_code end; !end && bytes.size() < size;) {
            waitForInput(m_Socket.native_handle(), "more than " + std::to_string(bytes.size()) + " bytes, or the end");
            char buffer[16384];
            bytes.append(buffer, m_Socket.read_some(boost::asio::buffer(buffer, size - bytes.size()), end));
        }
        return bytes;
    }

    std::string readAll() { return read(std::string::npos); }

private:
    boost::asio::ip::tcp::socket m_Socket;
};

}  // namespace qo::base::ipc
