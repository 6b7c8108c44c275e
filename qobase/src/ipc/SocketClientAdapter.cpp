#include "EventLoop.h"
#include "SocketConnection.h"

#include <qo/base/ipc/SocketClientAdapter.h>

#include <boost/asio/connect.hpp>
#include <boost/asio/post.hpp>

#include <chrono>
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
      m_EventLoop(1),
      m_Connecting(m_EventLoop),
      m_RetryTimer(m_EventLoop) {}

SocketClientAdapter::~SocketClientAdapter() {
    m_EventLoop.stop();
    if (m_Thread.joinable()) {
        m_Thread.join();
    }
}

void SocketClientAdapter::start(std::function<void()> connected) {
    m_Log.debug("Start");
    m_Connected = std::move(connected);
    boost::asio::post(m_EventLoop, [this] { connect(); });
    // There is always a connection, an attempt or a pause, so the loop ends only when told to.
    m_Thread = std::thread([this] { runEventLoop(m_EventLoop, m_Log.getName()); });
}

void SocketClientAdapter::connect() {
    // Of a peer that stays away, the attempts 1, 2, 4, 8 and so on are logged.
    ++m_Attempts;
    const bool isLogged = (m_Attempts & (m_Attempts - 1)) == 0;
    if (isLogged) {
        m_Log.debug("Try connect %s:%d", m_Host.c_str(), m_Port);
    }
    boost::system::error_code error;
    const auto endpoints =
        tcp::resolver(m_EventLoop).resolve(m_Host, std::to_string(m_Port), tcp::resolver::numeric_service, error);
    if (error) {
        if (isLogged) {
            m_Log.error("resolver.resolve(): %s", error.message().c_str());
        }
        retryLater();
        return;
    }
    boost::asio::async_connect(
        m_Connecting, endpoints, [this, isLogged](const boost::system::error_code& error, const tcp::endpoint&) {
            if (!error) {
                connected();
                return;
            }
            if (isLogged) {
                m_Log.warn("failed to connect to %s:%d (%s)", m_Host.c_str(), m_Port, error.message().c_str());
            }
            retryLater();
        });
}

void SocketClientAdapter::connected() {
    m_Attempts = 0;
    m_Log.debug("Connected to %s:%d", m_Host.c_str(), m_Port);
    const auto connection =
        std::make_shared<SocketConnection>(std::move(m_Connecting), m_QueueLimit, SocketConnection::Sending::queued);
    connection->start([](std::string_view) { return true; },
                      [this] {
                          setConnection(nullptr);
                          retryLater();
                      });
    setConnection(connection);
    m_Connected();
}

void SocketClientAdapter::retryLater() {
    m_RetryTimer.expires_after(std::chrono::seconds(1));
    m_RetryTimer.async_wait([this](const boost::system::error_code&) { connect(); });
}

bool SocketClientAdapter::isConnected() const {
    return getConnection() != nullptr;
}

bool SocketClientAdapter::send(std::string bytes) {
    const auto connection = getConnection();
    return connection && connection->send(std::move(bytes));
}

void SocketClientAdapter::setConnection(std::shared_ptr<SocketConnection> connection) {
    const std::lock_guard lock(m_Mutex);
    m_Connection = std::move(connection);
}

std::shared_ptr<SocketConnection> SocketClientAdapter::getConnection() const {
    const std::lock_guard lock(m_Mutex);
    return m_Connection;
}

}  // namespace qo::base::ipc
