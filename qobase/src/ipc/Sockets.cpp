/*
 * Opens and closes the listening IPv4 socket of a server; an error while opening is thrown as a
 * system_error, one while closing is returned.
 */
#include <qo/base/ipc/Sockets.h>

namespace qo::base::ipc {

using boost::asio::ip::tcp;

tcp::acceptor listenOn(boost::asio::io_context& context, std::uint16_t port) {
    constexpr int backlog = 128;
    tcp::acceptor acceptor(context);
    if (const boost::system::error_code error = detail::open(acceptor, tcp::v4())) {
        throw boost::system::system_error(error, "open");
    }
    acceptor.non_blocking(true);
    // Set before bind(), which could otherwise fail while connections of an earlier run linger on
    // the port.
    acceptor.set_option(tcp::acceptor::reuse_address(true));
    acceptor.bind({tcp::v4(), port});
    acceptor.listen(backlog);
    return acceptor;
}

boost::system::error_code stopListening(tcp::acceptor& acceptor) {
    ::shutdown(acceptor.native_handle(), SHUT_RDWR);
    boost::system::error_code error;
    acceptor.close(error);
    return error;
}

}  // namespace qo::base::ipc
