#pragma once

#include <qo/base/log/Context.h>
#include <qo/iface/adaptor/jsonws/Complaints.h>
#include <qo/iface/adaptor/jsonws/IEndpoint.h>

#include <boost/asio/basic_waitable_timer.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>

#include <chrono>
#include <cstddef>
#include <memory>
#include <string>

namespace qo::iface::adaptor::jsonws {

/// One WebSocket connection, from its handshake to its end, with its keep-alive. For the thread of its event loop only.
class WebsocketppConnection {
public:
    // Asio's usual types work with any executor, which takes several times the code.
    using Socket = boost::asio::basic_stream_socket<boost::asio::ip::tcp, boost::asio::io_context::executor_type>;
    using Timer = boost::asio::basic_waitable_timer<std::chrono::steady_clock,
                                                    boost::asio::wait_traits<std::chrono::steady_clock>,
                                                    boost::asio::io_context::executor_type>;

    /// The endpoint, as its connections see it.
    class Owner {
    public:
        /// The handshake has succeeded; the user is told next.
        virtual void opened() = 0;
        /// The socket is closed; the user is told next, if it knew the connection.
        virtual void ended(WebsocketppConnection& connection, bool wasOpen) = 0;
        /// An unfinished message takes more memory than before.
        virtual void unfinishedGrew() = 0;

    protected:
        ~Owner() = default;
    };

    /// What the connections of an endpoint share. It has to outlive the loop's last handler.
    struct Shared {
        Owner& owner;
        IConnectionUser& user;
        const EndpointLimits limits;
        const base::log::Context log;
        Complaints complaints;
    };

    /// Takes a connected socket. With a URL it is a client's, and the URL has to be valid.
    static std::shared_ptr<WebsocketppConnection> create(Shared& shared, Socket socket, const std::string& url);

    /// Begins the handshake.
    virtual void open() = 0;

    /// Begins the closing handshake. A connection that isn't open yet ends without one.
    virtual void sayGoodbye() = 0;

    /// Ends the connection without a word to the peer. The reason is a string literal, for the log.
    virtual void cutOff(const char* reason) = 0;

    /// Closes the socket and tells nobody. For a loop that has stopped.
    virtual void abandon() = 0;

    /// The memory of the message that has arrived in part.
    virtual std::size_t unfinished() const = 0;

protected:
    ~WebsocketppConnection() = default;
};

}  // namespace qo::iface::adaptor::jsonws
