/*
 * Accepts WebSocket connections on a TCP port over IPv4 and leaves their handling to the base.
 * start() opens the port on the caller's thread, so that a failure shows in its result, and
 * launches the event loop only after that. On destruction the loop isn't stopped: listening ends,
 * the connections are closed, and the loop returns once no work is left.
 */
#include "WebsocketppBase.h"

#include <websocketpp/config/asio_no_tls.hpp>
#include <websocketpp/server.hpp>

namespace qo::iface::adaptor::jsonws {

class WebsocketppServer final : public WebsocketppBase<websocketpp::server, websocketpp::config::asio> {
public:
    WebsocketppServer(IConnectionUser& user, std::uint16_t port)
        : WebsocketppBase(user, typeid(WebsocketppServer)),
          m_Port(port) {}

    /// Returns when every connection has ended; a peer that doesn't react can delay it for some seconds.
    ~WebsocketppServer() override {
        end([this] {
            m_Log.debug("shutting down websocket server");
            websocketpp::lib::error_code error;
            // A pending accept would keep the loop busy, and end() would wait for its thread
            // forever.
            m_WebSocket.stop_listening(error);
            if (error) {
                m_Log.warn("failed stop_listening (websocketpp error: %s)", error.message().c_str());
            }
            closeAll();
        });
    }

    bool start() override {
        m_Log.debug("start websocket server on port %u", m_Port);
        try {
            listen();
            launch("JsonWsServer");
            return true;
        } catch (const websocketpp::exception& exception) {
            m_Log.error("failed to start websocket server (websocketpp error: %s)", exception.what());
            m_Log.error("can't listen on port %u, another program may have it: set interface.json_port to a free one",
                        m_Port);
        } catch (const std::exception& exception) {
            m_Log.warn("failed to start websocket server (unexpected exception: %s)", exception.what());
        }
        return false;
    }

    std::uint16_t port() const override { return m_Port; }

private:
    void listen() {
        // Has to come first: it gives the endpoint the event loop that listen() needs.
        prepare();
        // Lets a restarted server bind the port while old connections still linger in TIME_WAIT.
        m_WebSocket.set_reuse_addr(true);
        m_WebSocket.set_listen_backlog(128);
        m_WebSocket.listen(boost::asio::ip::tcp::v4(), m_Port);
        m_WebSocket.start_accept();
        boost::system::error_code error;
        const auto local = m_WebSocket.get_local_endpoint(error);
        // For port 0 the system picks a free port, and port() then reports that one. On an error
        // the requested number stays.
        if (!error) {
            m_Port = local.port();
        }
    }

    void ended() override { m_Log.debug("stopped websocket server on port %u", m_Port); }

    // Last written in listen(), before the loop's thread exists, so both threads may read it
    // without a lock.
    std::uint16_t m_Port;
};

std::unique_ptr<IEndpoint> makeWebsocketServer(IConnectionUser& user, std::uint16_t port) {
    return std::make_unique<WebsocketppServer>(user, port);
}

}  // namespace qo::iface::adaptor::jsonws
