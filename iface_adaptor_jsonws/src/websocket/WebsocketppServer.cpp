/*
 * Listens on a TCP port and turns each accepted socket into a connection of the base class.
 * start() opens the port, queues the first accept and launches the loop; from then on each accept
 * handler queues the next accept itself, or lets a timer do so after an error. Both handlers stop
 * this chain once the acceptor is no longer open.
 */
#include "WebsocketppBase.h"

#include <qo/base/ipc/Sockets.h>
#include <qo/base/memory/Insist.h>

#include <chrono>
#include <exception>
#include <optional>
#include <utility>

namespace qo::iface::adaptor::jsonws {

using boost::asio::ip::tcp;

class WebsocketppServer final : public WebsocketppBase {
public:
    WebsocketppServer(IConnectionUser& user, std::uint16_t port, const EndpointLimits& limits)
        : WebsocketppBase(user, limits, typeid(WebsocketppServer), "JsonWsServer"),
          m_Port(port) {}

    /// Returns when every connection has ended; a peer that doesn't react delays that by 5 seconds.
    ~WebsocketppServer() override {
        // The callable uses the timer and the acceptor unchecked, so it may run only after
        // listen() has made both.
        const bool ran = end([this] {
            m_Log.debug("shutting down websocket server");
            m_Pause->cancel();
            if (const auto error = base::ipc::stopListening(*m_Acceptor)) {
                m_Log.warn("failed stop_listening (websocketpp error: %s)", error.message().c_str());
            }
        });
        if (ran) {
            m_Log.debug("stopped websocket server on port %u", m_Port);
        }
    }

    bool start() override {
        m_Log.debug("start websocket server on port %u", m_Port);
        try {
            // listen() can be repeated, because emplace replaces whatever an earlier attempt has
            // left.
            base::memory::insistForever([this] { listen(); });
            // Queued before the launch, since an io_context without work returns from run() at
            // once.
            accept();
            launch();
            return true;
        } catch (const boost::system::system_error& exception) {
            m_Log.error("failed to start websocket server (websocketpp error: %s)", exception.code().message().c_str());
            m_Log.error("can't listen on port %u, another program may have it: set interface.json_port to a free one",
                        m_Port);
        } catch (const std::exception& exception) {
            m_Log.warn("failed to start websocket server (unexpected exception: %s)", exception.what());
        }
        m_Acceptor.reset();
        return false;
    }

    std::uint16_t port() const override { return m_Port; }

private:
    void listen() {
        m_Pause.emplace(m_Loop);
        m_Acceptor.emplace(base::ipc::listenOn(m_Loop, m_Port));
        // With port 0 the system picks a free one, so the number is read back for port() and the
        // log.
        m_Port = m_Acceptor->local_endpoint().port();
    }

    void accept() {
        base::ipc::asyncAccept<Socket>(m_Loop, *m_Acceptor, [this](const auto& error, Socket socket) {
            // Comes before the error check: closing the acceptor completes a pending accept with
            // an error that isn't worth a warning.
            if (!m_Acceptor->is_open()) {
                return;
            }
            if (error) {
                m_Shared.complaints.warn(m_Log, 0, "failed accepting a connection: ", error.message());
                return acceptLater();
            }
            // Queued before the socket is handled, so that an exception from addConnection can't
            // end the chain.
            accept();
            // With a limit of 100, a socket that finds 99 connections is added; one that finds 100
            // is closed when the handler's parameter goes.
            if (connectionCount() < m_Shared.limits.connections) {
                addConnection(std::move(socket));
            } else {
                m_Shared.complaints.warn(m_Log, 0, "refusing a connection: there are ", connectionCount(), " already");
            }
        });
    }

    /// Without a free file descriptor the peer stays in the backlog, and each attempt fails at once.
    void acceptLater() {
        // Limits a lasting error to about four attempts a second.
        m_Pause->expires_after(std::chrono::milliseconds(250));
        base::memory::insistForever([this] {
            m_Pause->async_wait([this](const boost::system::error_code&) {
                // The error code is ignored because a cancelled wait gets here too; only the
                // acceptor's state decides.
                if (m_Acceptor->is_open()) {
                    accept();
                }
            });
        });
    }

    /// The socket is closed, and the next peer is waited for already.
    void failed(const std::exception& exception) override {
        m_Shared.complaints.warn(m_Log, 0, "failed accepting a connection: ", exception.what());
    }

    std::uint16_t m_Port;

    // Made by start, since they need file descriptors.
    std::optional<tcp::acceptor> m_Acceptor;
    std::optional<Timer> m_Pause;
};

std::unique_ptr<IEndpoint> makeWebsocketServer(IConnectionUser& user, std::uint16_t port,
                                               const EndpointLimits& limits) {
    return std::make_unique<WebsocketppServer>(user, port, limits);
}

}  // namespace qo::iface::adaptor::jsonws
