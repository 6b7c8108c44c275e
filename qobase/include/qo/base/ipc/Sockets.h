#pragma once

#include <qo/base/memory/Insist.h>

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/post.hpp>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <utility>

/// Listening, accepting and connecting with sockets that are close-on-exec. Asio's own are not: a program that the
/// application starts would inherit them, and keep the ports taken and the connections open. The flag is set when a
/// socket is created, because another thread may fork at any moment.
///
/// As with Asio's functions, a handler runs on the socket's executor, and closing the socket or the acceptor ends the
/// operation with an error. Keep either alive until then.
namespace qo::base::ipc {

namespace detail {

/// Hands the result of socket() or accept4() over to a closed socket or acceptor.
template <typename Socket>
boost::system::error_code adopt(Socket& socket, const boost::asio::ip::tcp& protocol, int descriptor) {
    if (descriptor < 0) {
        return {errno, boost::system::system_category()};
    }
    boost::system::error_code error;
    memory::insistForever([&] { socket.assign(protocol, descriptor, error); });
    if (error) {
        ::close(descriptor);
    }
    return error;
}

template <typename Socket>
boost::system::error_code open(Socket& socket, const boost::asio::ip::tcp& protocol) {
    return adopt(socket, protocol, ::socket(protocol.family(), protocol.type() | SOCK_CLOEXEC, protocol.protocol()));
}

/// Lets an address that doesn't answer fail after about 7 seconds, and not after two minutes.
template <typename Socket>
void limitAttempts(Socket& socket) {
    constexpr int repetitions = 2;
    ::setsockopt(socket.native_handle(), IPPROTO_TCP, TCP_SYNCNT, &repetitions, sizeof(repetitions));
}

/// While nobody listens on a port of this machine, an attempt may get that very port for its own end, and so connects
/// the socket to itself. It would keep the port from its server. Resets such a connection, so that nothing of it stays.
template <typename Socket>
bool endConnectionToItself(Socket& socket) {
    boost::system::error_code error;
    const auto peer = socket.remote_endpoint(error);
    if (error || socket.local_endpoint(error) != peer) {
        return false;
    }
    socket.set_option(boost::asio::socket_base::linger(true, 0), error);
    socket.close(error);
    return true;
}

/// `error` is that of the previous attempt. The iterator keeps the resolver's results alive.
template <typename Socket, typename Handler>
void connectToNext(Socket& socket, boost::asio::ip::tcp::resolver::results_type::const_iterator address,
                   boost::system::error_code error, Handler handler) {
    for (const decltype(address) end; address != end; ++address) {
        const boost::asio::ip::tcp::endpoint endpoint = address->endpoint();
        socket.close(error);
        error = detail::open(socket, endpoint.protocol());
        if (!error) {
            limitAttempts(socket);
            socket.async_connect(endpoint, [&socket, next = ++address, handler = std::move(handler)](
                                               const boost::system::error_code& result) mutable {
                if (!socket.is_open()) {
                    handler(boost::system::error_code(boost::asio::error::operation_aborted));
                } else if (result) {
                    connectToNext(socket, next, result, std::move(handler));
                } else if (endConnectionToItself(socket)) {
                    connectToNext(socket, next, boost::asio::error::connection_refused, std::move(handler));
                } else {
                    handler(result);
                }
            });
            return;
        }
    }
    boost::asio::post(socket.get_executor(), [error, handler = std::move(handler)]() mutable { handler(error); });
}

}  // namespace detail

/// Returns an acceptor for asyncAccept that listens on all IPv4 addresses. Port 0 takes any free one. Throws
/// boost::system::system_error.
boost::asio::ip::tcp::acceptor listenOn(boost::asio::io_context& context, std::uint16_t port);

/// Closes the acceptor and frees its port. Closing alone would leave the port taken for as long as a forked child,
/// which has yet to start its program, still holds the socket.
boost::system::error_code stopListening(boost::asio::ip::tcp::acceptor& acceptor);

/// Calls `handler(error, socket)` with the next connection of an acceptor that listenOn has made. The handler has to be
/// copyable. Waits until there is memory: if this threw in the handler of the last connection, nobody would accept
/// another.
template <typename Socket = boost::asio::ip::tcp::socket, typename Handler>
void asyncAccept(boost::asio::io_context& context, boost::asio::ip::tcp::acceptor& acceptor, Handler handler) {
    const auto ready = [&context, &acceptor, handler = std::move(handler)](boost::system::error_code error) mutable {
        Socket socket(context);
        if (!error) {
            error = detail::adopt(socket, boost::asio::ip::tcp::v4(),
                                  ::accept4(acceptor.native_handle(), nullptr, nullptr, SOCK_CLOEXEC));
        }
        // The client may have given up in the meantime.
        if (error == boost::asio::error::would_block || error == boost::asio::error::connection_aborted) {
            asyncAccept<Socket>(context, acceptor, std::move(handler));
        } else {
            handler(error, std::move(socket));
        }
    };
    memory::insistForever([&] { acceptor.async_wait(acceptor.wait_read, ready); });
}

/// Tries the addresses in turn, and calls `handler(error)` when one has answered or the last has failed.
template <typename Socket, typename Handler>
void asyncConnect(Socket& socket, const boost::asio::ip::tcp::resolver::results_type& addresses, Handler handler) {
    detail::connectToNext(socket, addresses.begin(), boost::asio::error::not_found, std::move(handler));
}

}  // namespace qo::base::ipc
