/*
 * Keeps up a TCP connection to one host and port from an event loop: looks the name up, connects,
 * hands received bytes to m_Receiver, and starts over a second after a failure or a lost
 * connection. m_State follows this cycle from connecting to connected or pausing, and stopped ends
 * it. The steps run on the loop's thread; send() and isRunning() may come from others, so they
 * fetch the connection under m_Mutex. After start(), stop() must come before the next start().
 */
#include "SocketConnection.h"

#include <qo/base/ipc/SocketClientAdapter.h>
#include <qo/base/ipc/Sockets.h>
#include <qo/base/log/Assertion.h>

#include <boost/asio/post.hpp>

#include <utility>

namespace qo::base::ipc {

using boost::asio::ip::tcp;

std::unique_ptr<SocketClientAdapter> SocketClientAdapter::create(const std::type_info& owner, const std::string& host,
                                                                 std::uint16_t port, std::size_t queueLimit) {
    const std::string name = "BoostSocketClientAdapter|" + host + "|" + std::to_string(port);
    const log::ContextStandard log(owner, name.c_str());
    try {
        return std::unique_ptr<SocketClientAdapter>(new SocketClientAdapter(log, host, port, queueLimit));
    } catch (const boost::system::system_error& error) {
        log.error("Error opening tcp socket! host=%s, port=%d, err=%s", host.c_str(), port, error.what());
        return nullptr;
    }
}

SocketClientAdapter::SocketClientAdapter(const log::ContextStandard& log, const std::string& host, std::uint16_t port,
                                         std::size_t queueLimit)
    : m_Log(log),
      m_Host(host),
      m_Port(port),
      m_QueueLimit(queueLimit),
      m_EventLoop(log),
      m_Connecting(m_EventLoop.context()),
      m_RetryTimer(m_EventLoop.context()) {}

SocketClientAdapter::~SocketClientAdapter() {
    // Cleared before the loop stops, so that the disconnect() at its end no longer calls a
    // receiver that may be gone already.
    m_Receiver = nullptr;
    m_EventLoop.stop();
}

void SocketClientAdapter::start() {
    m_Log.debug("Start");
    if (std::exchange(m_IsStarted, true)) {
        log::assertionFailed(__FILE__, __LINE__, "m_WorkerThread == 0");
    }
    m_EventLoop.start(
        [this] {
            m_Limiters.emplace();
            resolveAndConnect();
        },
        [this] {
            m_State = State::stopped;
            m_Lookup.reset();
            m_RetryTimer.cancel();
            boost::system::error_code ignored;
            m_Connecting.close(ignored);
            disconnect();
        });
}

void SocketClientAdapter::stop() {
    if (!std::exchange(m_IsStarted, false)) {
        log::assertionFailed(__FILE__, __LINE__, "m_WorkerThread != 0");
    }
    m_EventLoop.stop();
}

void SocketClientAdapter::flush(std::chrono::milliseconds timeout) {
    boost::asio::post(m_EventLoop.context(), [this] {
        // With the addresses of the last attempt: a name service may take much longer than the time-out.
        if (m_State == State::pausing && !m_Endpoints.empty()) {
            m_RetryTimer.cancel();
            connect();
        }
    });
    // An attempt that fails ends the wait too, since the state goes back to pausing. connection()
    // isn't null while connected: connected() stores it before setting that state, and it is taken
    // away only after the state has changed.
    m_EventLoop.waitUntil(
        [this] { return m_State == State::connected ? !connection()->isWriting() : m_State != State::connecting; },
        timeout);
}

void SocketClientAdapter::resolveAndConnect() {
    m_Log.debug(&m_Limiters->attempts, "Try connect %s:%d", m_Host.c_str(), m_Port);
    m_State = State::connecting;
    m_Lookup.emplace(m_EventLoop.context(), m_Host, m_Port, [this](const auto& error, const auto& addresses) {
        // Also on an error, where the list is empty: flush() then has nothing to connect to and
        // doesn't wait.
        m_Endpoints = addresses;
        if (error) {
            m_Log.error(&m_Limiters->failures, "resolver.resolve(): %s", error.message().c_str());
            retryLater();
        } else {
            connect();
        }
    });
}

void SocketClientAdapter::connect() {
    m_State = State::connecting;
    asyncConnect(m_Connecting, m_Endpoints, [this](const boost::system::error_code& error) {
        if (m_State != State::connecting) {
            return;
        }
        if (error) {
            m_Log.warn(&m_Limiters->failures, "failed to connect to %s:%d (%s)", m_Host.c_str(), m_Port,
                       error.message().c_str());
            retryLater();
        } else {
            connected();
        }
    });
}

void SocketClientAdapter::connected() {
    m_Log.debug("Connected to %s:%d", m_Host.c_str(), m_Port);
    // New limiters, so that the next series of failures is counted afresh.
    m_Limiters.emplace();
    const auto connection =
        std::make_shared<SocketConnection>(std::move(m_Connecting), m_QueueLimit, SocketConnection::Sending::queued);
    // Reading starts before the connection is stored, but its handlers run only later on this same
    // thread, after the receiver has heard connected().
    connection->start(
        [this](std::string_view data) {
            IClientStreamReceiver* const receiver = m_Receiver;
            return !receiver || receiver->receive(data);
        },
        [this] {
            // The retry comes first: it takes the state away from connected before disconnect()
            // empties m_Connection, and stays planned even if the receiver throws.
            retryLater();
            disconnect();
        });
    exchangeConnection(connection);
    m_State = State::connected;
    if (IClientStreamReceiver* const receiver = m_Receiver) {
        receiver->connected();
    }
}

void SocketClientAdapter::disconnect() {
    const auto connection = exchangeConnection(nullptr);
    if (!connection) {
        return;
    }
    if (const boost::system::error_code error = connection->shutDown()) {
        m_Log.error("socket.shutdown error: %s", error.message().c_str());
    }
    if (IClientStreamReceiver* const receiver = m_Receiver) {
        receiver->disconnected();
    }
}

void SocketClientAdapter::retryLater() {
    m_State = State::pausing;
    m_RetryTimer.expires_after(std::chrono::seconds(1));
    m_RetryTimer.async_wait([this](const boost::system::error_code& error) {
        // Cancelling can come too late for a handler that is already queued without an error; the
        // state check stops that one.
        if (!error && m_State == State::pausing) {
            resolveAndConnect();
        }
    });
}

bool SocketClientAdapter::isRunning() const {
    return connection() != nullptr;
}

bool SocketClientAdapter::send(std::string bytes) {
    // The copy keeps the connection alive during the send, even if disconnect() runs meanwhile.
    // False means there is no connection or its queue refused the bytes.
    const auto open = connection();
    return open && open->send(std::make_shared<const std::string>(std::move(bytes)));
}

std::shared_ptr<SocketConnection> SocketClientAdapter::exchangeConnection(
    std::shared_ptr<SocketConnection> connection) {
    const std::lock_guard lock(m_Mutex);
    return std::exchange(m_Connection, std::move(connection));
}

std::shared_ptr<SocketConnection> SocketClientAdapter::connection() const {
    const std::lock_guard lock(m_Mutex);
    return m_Connection;
}

}  // namespace qo::base::ipc
