/*
 * Keeps a WebSocket connection to one URL going: after a failed attempt or a disconnect, the next
 * attempt follows a second later, until destruction. start() installs the handlers and launches
 * the event loop's thread; connecting, retrying and closing then run on that thread alone and need
 * no locks.
 */
#include "WebsocketppBase.h"

#include <websocketpp/client.hpp>
#include <websocketpp/config/asio_no_tls_client.hpp>

namespace qo::iface::adaptor::jsonws {

class WebsocketppClient final : public WebsocketppBase<websocketpp::client, websocketpp::config::asio_client> {
public:
    WebsocketppClient(IConnectionUser& user, const std::string& url)
        : WebsocketppBase(user, typeid(WebsocketppClient)),
          m_Url(url) {}

    /// Doesn't wait for the peer: the goodbye goes out if the socket takes it at once.
    ~WebsocketppClient() override {
        // Has to happen in this destructor, not in the base's: until the thread is joined, the
        // loop calls the virtual onClose() and ended(), which use m_Url.
        end([this] {
            m_Log.debug("shutting down websocket client");
            closeAll();
            // The closing frame is on its way through the loop; stopping queues up behind it.
            m_WebSocket.get_io_service().post([this] { m_WebSocket.stop(); });
        });
    }

    bool start() override {
        m_Log.debug("start websocket client for remote address %s", m_Url.c_str());
        try {
            prepare();
            m_WebSocket.set_fail_handler([this](const Handle&) { retryLater(); });
            // Queued before the thread starts, so that the loop finds work and doesn't return at
            // once.
            m_WebSocket.get_io_service().post([this] { connect(); });
            launch("JsonWsClient");
            return true;
        } catch (const std::exception& exception) {
            // No thread is running in this case, so the destructor finds nothing to join.
            m_Log.error("%s", exception.what());
            return false;
        }
    }

private:
    void connect() {
        websocketpp::lib::error_code error;
        const auto connection = m_WebSocket.get_connection(m_Url, error);
        if (error) {
            m_Log.warn("failed connecting to server (websocketpp error: %s)", error.message().c_str());
            // A URL that can't be parsed ends up here, too, and is tried again every second.
            retryLater();
            return;
        }
        m_WebSocket.connect(connection);
    }

    void retryLater() {
        m_Log.verbose("failed to connect to %s, will retry in 1s.", m_Url.c_str());
        m_WebSocket.set_timer(1000, [this](const websocketpp::lib::error_code&) { connect(); });
    }

    void onOpen(const Handle& handle) override {
        m_Log.debug("connected to %s", m_Url.c_str());
        WebsocketppBase::onOpen(handle);
    }

    void onClose(const Handle& handle) override {
        m_Log.debug("disconnected from %s", m_Url.c_str());
        WebsocketppBase::onClose(handle);
        // The new timer is work for the loop, which therefore never runs dry; that is why the
        // destructor stops it explicitly.
        retryLater();
    }

    void ended() override { m_Log.debug("stopped websocket client on URI %s", m_Url.c_str()); }

    const std::string m_Url;
};

std::unique_ptr<IEndpoint> makeWebsocketClient(IConnectionUser& user, const std::string& url) {
    return std::make_unique<WebsocketppClient>(user, url);
}

}  // namespace qo::iface::adaptor::jsonws
