/*
 * Keeps a client connected to one URL until it is destroyed. On the loop's thread, connect looks
 * up the host, connectTo opens a socket, and addConnection begins the handshake. A failure at any
 * of these steps, or the end of a connection, leads to retryLater, which calls connect again after
 * a second.
 */
#include "WebsocketppBase.h"

#include <qo/base/ipc/NameLookup.h>
#include <qo/base/ipc/Sockets.h>
#include <qo/base/memory/Insist.h>

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/post.hpp>
#include <websocketpp/error.hpp>
#include <websocketpp/uri.hpp>

#include <chrono>
#include <exception>
#include <memory>
#include <optional>
#include <utility>

namespace qo::iface::adaptor::jsonws {

namespace asio = boost::asio;

class WebsocketppClient final : public WebsocketppBase {
public:
    WebsocketppClient(IConnectionUser& user, const std::string& url, const EndpointLimits& limits)
        : WebsocketppBase(user, limits, typeid(WebsocketppClient), "JsonWsClient"),
          m_Url(url) {}

    /// Waits neither for the peer nor for the name service: the goodbye goes out if the socket takes it at once.
    ~WebsocketppClient() override {
        // This has to happen here and not in the base's destructor: until the thread is joined,
        // its handlers use the members below and the overrides of this class.
        const bool ran = end([this] {
            m_Log.debug("shutting down websocket client");
            m_Loop.stop();
        });
        if (ran) {
            m_Log.debug("stopped websocket client on URI %s", m_Url.c_str());
        }
    }

    bool start() override {
        m_Log.debug("start websocket client for remote address %s", m_Url.c_str());
        try {
            base::memory::insistForever([this] { m_Timer.emplace(m_Loop); });
            // Posted before the thread exists, so it waits in the loop and connect runs on the
            // loop's thread from the first attempt on.
            base::memory::insistForever([this] { asio::post(m_Loop, [this] { connect(); }); });
            launch();
            return true;
        } catch (const std::exception& exception) {
            m_Log.error("%s", exception.what());
            return false;
        }
    }

private:
    void connect() {
        const websocketpp::uri uri(m_Url);
        // A secure URL is refused although it parses, since the transport doesn't encrypt.
        if (!uri.get_valid() || uri.get_secure()) {
            const auto error = make_error_code(uri.get_valid() ? websocketpp::error::endpoint_not_secure
                                                               : websocketpp::error::invalid_uri);
            m_Shared.complaints.warn(m_Log, 0, "failed connecting to server (websocketpp error: ", error.message(),
                                     ')');
            return retryLater();
        }
        m_Lookup.emplace(m_Loop, uri.get_host(), uri.get_port(), [this](const auto& error, const auto& addresses) {
            // The exception leaves the handler, and the base's run passes it to failed, which
            // warns and retries. Other errors go on to connectTo with the addresses as they are.
            if (error && error.category() == boost::system::system_category()) {
                throw boost::system::system_error(error);  // the name service couldn't be asked
            }
            connectTo(addresses);
        });
    }

    void connectTo(const base::ipc::NameLookup::Addresses& addresses) {
        // Shared with the handler, so that the socket outlives this function while the connection
        // is being made.
        const auto socket = std::make_shared<Socket>(m_Loop);
        base::ipc::asyncConnect(*socket, addresses, [this, socket](const boost::system::error_code& error) {
            if (error) {
                retryLater();
            } else {
                addConnection(std::move(*socket), m_Url);
            }
        });
    }

    void retryLater() {
        m_Log.verbose("failed to connect to %s, will retry in 1s.", m_Url.c_str());
        // Call this once for each attempt that has ended: setting the time cancels a pending wait,
        // and its handler would connect at once, as it ignores the error code.
        m_Timer->expires_after(std::chrono::seconds(1));
        base::memory::insistForever(
            [this] { m_Timer->async_wait([this](const boost::system::error_code&) { connect(); }); });
    }

    void opened() override { m_Log.debug("connected to %s", m_Url.c_str()); }

    void closed(bool wasOpen) override {
        if (wasOpen) {
            m_Log.debug("disconnected from %s", m_Url.c_str());
        }
        // Needed after a failed handshake too, when wasOpen is false and nothing is logged here.
        retryLater();
    }

    void failed(const std::exception& exception) override {
        m_Shared.complaints.warn(m_Log, 0, "failed connecting to server (unexpected exception: ", exception.what(),
                                 ')');
        retryLater();
    }

    const std::string m_Url;
    // Without it the loop's run would return as soon as nothing is pending, and the thread would
    // end. The destructor therefore has to stop the loop explicitly.
    const asio::executor_work_guard<asio::io_context::executor_type> m_KeepsRunning{m_Loop.get_executor()};
    std::optional<Timer> m_Timer;  // made by start, since it needs file descriptors
    std::optional<base::ipc::NameLookup> m_Lookup;
};

std::unique_ptr<IEndpoint> makeWebsocketClient(IConnectionUser& user, const std::string& url,
                                               const EndpointLimits& limits) {
    return std::make_unique<WebsocketppClient>(user, url, limits);
}

}  // namespace qo::iface::adaptor::jsonws
