#include "WebsocketppBase.h"

#include <qo/base/ipc/Sockets.h>
#include <qo/base/os/ThreadName.h>

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <websocketpp/error.hpp>
#include <websocketpp/uri.hpp>

#include <chrono>
#include <exception>
#include <mutex>
#include <optional>
#include <utility>

namespace qo::iface::adaptor::jsonws {

namespace asio = boost::asio;
using asio::ip::tcp;
using Addresses = tcp::resolver::results_type;

namespace {

/// Asks the name service for a host. That can't be interrupted and may take minutes, so it happens on a thread that
/// nobody waits for.
class NameLookup {
public:
    /// `found` is called on that thread, never after the destructor has returned; with no addresses for a failure.
    NameLookup(const std::string& host, const std::string& port, std::function<void(Addresses)> found) {
        m_State->found = std::move(found);
        std::thread([state = m_State, host, port] {
            base::os::setSystemThreadName("JsonWsLookup");
            auto addresses = resolve(host, port);
            const std::lock_guard lock(state->mutex);
            if (state->found) {
                state->found(std::move(addresses));
            }
        }).detach();
    }
    NameLookup(const NameLookup&) = delete;
    NameLookup& operator=(const NameLookup&) = delete;

    ~NameLookup() {
        const std::lock_guard lock(m_State->mutex);
        m_State->found = nullptr;
    }

private:
    struct State {
        std::mutex mutex;  // guards found, and is held while it is called
        std::function<void(Addresses)> found;
    };

    static Addresses resolve(const std::string& host, const std::string& port) {
        try {
            asio::io_context context;
            return tcp::resolver(context).resolve(host, port, tcp::resolver::address_configured);
        } catch (const std::exception&) {
            return {};
        }
    }

    const std::shared_ptr<State> m_State = std::make_shared<State>();
};

}  // namespace

class WebsocketppClient final : public WebsocketppBase {
public:
    WebsocketppClient(IConnectionUser& user, const std::string& url, const EndpointLimits& limits)
        : WebsocketppBase(user, limits, typeid(WebsocketppClient), "JsonWsClient"),
          m_Url(url) {}

    /// Waits neither for the peer nor for the name service: the goodbye goes out if the socket takes it at once.
    ~WebsocketppClient() override {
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
            m_Timer.emplace(m_Loop);
            asio::post(m_Loop, [this] { connect(); });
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
        if (!uri.get_valid() || uri.get_secure()) {
            const auto error = make_error_code(uri.get_valid() ? websocketpp::error::endpoint_not_secure
                                                               : websocketpp::error::invalid_uri);
            m_Shared.complaints.warn(m_Log, 0, "failed connecting to server (websocketpp error: ", error.message(),
                                     ')');
            return retryLater();
        }
        try {
            boost::system::error_code isName;
            const auto address = asio::ip::make_address(uri.get_host(), isName);
            if (!isName) {
                return connectTo(Addresses::create(tcp::endpoint(address, uri.get_port()), "", ""));
            }
            m_Lookup.emplace(uri.get_host(), uri.get_port_str(), [this](Addresses found) {
                asio::post(m_Loop, [this, addresses = std::move(found)] { connectTo(addresses); });
            });
        } catch (const std::exception& exception) {
            m_Shared.complaints.warn(m_Log, 0, "failed connecting to server (unexpected exception: ", exception.what(),
                                     ')');
            retryLater();
        }
    }

    void connectTo(const Addresses& addresses) {
        const auto socket = std::make_shared<Socket>(m_Loop);
        m_Timer->expires_after(std::chrono::seconds(5));
        m_Timer->async_wait([socket](const boost::system::error_code& cancelled) {
            boost::system::error_code ignored;
            if (!cancelled) {
                socket->close(ignored);
            }
        });
        base::ipc::asyncConnect(*socket, addresses, [this, socket](const boost::system::error_code& error) {
            m_Timer->cancel();
            if (error) {
                retryLater();
            } else {
                addConnection(std::move(*socket), m_Url);
            }
        });
    }

    void retryLater() {
        m_Log.verbose("failed to connect to %s, will retry in 1s.", m_Url.c_str());
        m_Timer->expires_after(std::chrono::seconds(1));
        m_Timer->async_wait([this](const boost::system::error_code&) { connect(); });
    }

    void opened() override { m_Log.debug("connected to %s", m_Url.c_str()); }

    void closed(bool wasOpen) override {
        if (wasOpen) {
            m_Log.debug("disconnected from %s", m_Url.c_str());
        }
        retryLater();
    }

    const std::string m_Url;
    const asio::executor_work_guard<asio::io_context::executor_type> m_KeepsRunning{m_Loop.get_executor()};
    std::optional<asio::steady_timer> m_Timer;  // made by start, since it needs file descriptors
    std::optional<NameLookup> m_Lookup;
};

std::unique_ptr<IEndpoint> makeWebsocketClient(IConnectionUser& user, const std::string& url,
                                               const EndpointLimits& limits) {
    return std::make_unique<WebsocketppClient>(user, url, limits);
}

}  // namespace qo::iface::adaptor::jsonws
