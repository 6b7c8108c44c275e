/*
 * Runs a websocketpp endpoint on its own thread and translates its callbacks into events about
 * numbered connections. Calls from other threads are posted to that event loop, which looks the
 * number up among the open connections; this keeps the map free of locks and the calls in order.
 * The listening and the connecting link share this machinery and differ in how connections come
 * about: one accepts peers, the other tries again whenever its connection is lost. Destruction
 * posts the shutdown, then joins the thread.
 */
#include "Link.h"

#include <websocketpp/client.hpp>
#include <websocketpp/config/asio_no_tls.hpp>
#include <websocketpp/config/asio_no_tls_client.hpp>
#include <websocketpp/server.hpp>

#include <atomic>
#include <map>
#include <thread>
#include <utility>

namespace sample {
namespace {

constexpr long RetryMs = 100;
constexpr long GoodbyeMs = 200;

// Shared by all links, so that two links never hand out the same number. It is incremented before
// use, so the first connection is 1 and 0 stays free.
std::atomic<Connection> lastConnection{0};

// websocketpp detects the byte order in the first call of this function, without a lock. This makes that call before
// any thread starts.
[[maybe_unused]] const auto byteOrderIsKnown = websocketpp::lib::net::_htonll(0);

// The base of the listening and the connecting link. Only the event loop's thread uses the private members.
template <class Endpoint>
class EndpointLink : public Link {
public:
    void send(Connection connection, std::string text) override {
        // The closure owns the text, because this function returns before the event loop sends it.
        withConnection(connection, [text = std::move(text)](Socket& socket) {
            socket.send(text, websocketpp::frame::opcode::text);  // fails only when the connection is closing
        });
    }

    void close(Connection connection) override { withConnection(connection, &EndpointLink::sayGoodbye); }

    void drop(Connection connection) override {
        withConnection(connection, [](Socket& socket) {
            boost::system::error_code ignored;
            // Shutting down the socket, rather than forgetting the connection, makes the pending
            // read fail, so websocketpp still reports the end and `closed` does the usual cleanup.
            socket.get_raw_socket().shutdown(boost::asio::ip::tcp::socket::shutdown_both, ignored);
        });
    }

protected:
    using Socket = typename Endpoint::connection_type;

    explicit EndpointLink(Events events) : m_Events(std::move(events)) {
        m_Endpoint.clear_access_channels(websocketpp::log::alevel::all);
        m_Endpoint.clear_error_channels(websocketpp::log::elevel::all);
        m_Endpoint.init_asio();
        // Without this, `run` would return as soon as there is no connection or timer to wait for.
        m_Endpoint.start_perpetual();
        m_Endpoint.set_open_handler([this](websocketpp::connection_hdl handle) { opened(handle); });
    }

    void start() {
        m_Thread = std::thread([this] { m_Endpoint.run(); });
    }

    // Must be called by the destructor of each derived class, while `lost` can still be called.
    void finish() {
        // The thread was never started if listening failed, so there is nothing to stop.
        if (!m_Thread.joinable()) {
            return;
        }
        post([this] { shutDown(); });
        m_Thread.join();
    }

    // Called when a connection has ended, or couldn't be established.
    virtual void lost() {}

    bool isFinishing() const { return m_IsFinishing; }

    Endpoint m_Endpoint;

private:
    template <class Function>
    void post(Function function) {
        boost::asio::post(m_Endpoint.get_io_service(), std::move(function));
    }

    // Looks the connection up when the event loop gets there, not when the caller asks. It may
    // have closed in between, so an unknown number is silently ignored. Even a call from an event
    // handler is deferred until that handler has returned.
    template <class Function>
    void withConnection(Connection connection, Function function) {
        post([this, connection, function = std::move(function)] {
            const auto found = m_Open.find(connection);
            if (found != m_Open.end()) {
                function(*found->second);
            }
        });
    }

    static void sayGoodbye(Socket& socket) {
        websocketpp::lib::error_code ignored;
        socket.close(websocketpp::close::status::going_away, "", ignored);
    }

    // The handlers are set for each connection, so that they can capture its number; websocketpp
    // itself knows only handles.
    void opened(websocketpp::connection_hdl handle) {
        const auto socket = m_Endpoint.get_con_from_hdl(handle);
        boost::system::error_code ignored;
        // Sends small messages at once instead of letting TCP collect them.
        socket->get_raw_socket().set_option(boost::asio::ip::tcp::no_delay(true), ignored);
        const Connection connection = ++lastConnection;
        socket->set_close_handler([this, connection](websocketpp::connection_hdl) { closed(connection); });
        socket->set_message_handler([this, connection](websocketpp::connection_hdl, auto message) {
            // The protocol uses only text messages, so binary ones are ignored.
            if (message->get_opcode() == websocketpp::frame::opcode::text) {
                m_Events.received(connection, message->get_payload());
            }
        });
        m_Open.emplace(connection, socket);
        m_Events.opened(connection);
    }

    void closed(Connection connection) {
        m_Open.erase(connection);
        m_Events.closed(connection);
        // Ends the wait in `shutDown` early once the last peer has answered the goodbye.
        if (m_IsFinishing && m_Open.empty()) {
            m_Endpoint.stop();
        }
        lost();
    }

    // Runs on the event loop. The flag comes first, so that connections ending from here on aren't
    // replaced and the last of them stops the loop.
    void shutDown() {
        m_IsFinishing = true;
        if (m_Endpoint.is_listening()) {
            websocketpp::lib::error_code ignored;
            m_Endpoint.stop_listening(ignored);
        }
        if (m_Open.empty()) {
            m_Endpoint.stop();
            return;
        }
        const auto open = m_Open;  // a copy, because closing may erase entries
        for (const auto& [connection, socket] : open) {
            sayGoodbye(*socket);
        }
        // Stops the loop even if a peer never completes the handshake; otherwise `finish` would
        // wait in `join` for it.
        m_Endpoint.set_timer(GoodbyeMs, [this](const websocketpp::lib::error_code&) { m_Endpoint.stop(); });
    }

    const Events m_Events;
    std::map<Connection, typename Endpoint::connection_ptr> m_Open;
    bool m_IsFinishing = false;
    std::thread m_Thread;
};

class ListeningLink final : public EndpointLink<websocketpp::server<websocketpp::config::asio>> {
public:
    explicit ListeningLink(Events events) : EndpointLink(std::move(events)) {}
    ~ListeningLink() override { finish(); }

    bool listen(std::uint16_t port) {
        using boost::asio::ip::tcp;
        websocketpp::lib::error_code error;
        // Allows a restarted process to bind the port while old connections still linger in the
        // TCP stack.
        m_Endpoint.set_reuse_addr(true);
        m_Endpoint.listen(tcp::endpoint(boost::asio::ip::address_v4::loopback(), port), error);
        if (!error) {
            m_Endpoint.start_accept(error);
        }
        if (error) {
            return false;
        }
        boost::system::error_code ignored;
        // Asks the socket instead of copying the argument, since port 0 lets the system choose.
        // This precedes `start`, so no other thread can see the port change.
        m_Port = m_Endpoint.get_local_endpoint(ignored).port();
        start();
        return true;
    }

    std::uint16_t port() const override { return m_Port; }

private:
    std::uint16_t m_Port = 0;  // constant once the thread runs
};

class ConnectingLink final : public EndpointLink<websocketpp::client<websocketpp::config::asio_client>> {
public:
    ConnectingLink(std::string url, Events events) : EndpointLink(std::move(events)), m_Url(std::move(url)) {
        // Handles attempts that never opened. Connections that did open reach `lost` through
        // `closed`, so both cases lead to another attempt.
        m_Endpoint.set_fail_handler([this](websocketpp::connection_hdl) { lost(); });
        // The timer defers the first attempt to the event loop. The thread starts last, when the
        // members it uses are ready.
        m_Endpoint.set_timer(0, [this](const websocketpp::lib::error_code&) { connect(); });
        start();
    }
    ~ConnectingLink() override { finish(); }

    std::uint16_t port() const override { return 0; }

private:
    void connect() {
        websocketpp::lib::error_code error;
        // Each attempt needs a new connection object, because websocketpp can't reuse one that has
        // ended.
        const auto socket = m_Endpoint.get_connection(m_Url, error);
        if (!error) {
            m_Endpoint.connect(socket);
        }
    }

    void lost() override {
        if (!isFinishing()) {
            m_Endpoint.set_timer(RetryMs, [this](const websocketpp::lib::error_code&) { connect(); });
        }
    }

    const std::string m_Url;
};

}  // namespace

std::unique_ptr<Link> Link::listen(std::uint16_t port, Events events) {
    auto link = std::make_unique<ListeningLink>(std::move(events));
    if (!link->listen(port)) {
        return nullptr;
    }
    return link;
}

std::unique_ptr<Link> Link::connectTo(const std::string& url, Events events) {
    const websocketpp::uri uri(url);
    if (!uri.get_valid() || uri.get_secure()) {
        return nullptr;
    }
    return std::make_unique<ConnectingLink>(url, std::move(events));
}

}  // namespace sample
