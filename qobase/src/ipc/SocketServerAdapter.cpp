#include "EventLoop.h"
#include "SocketConnection.h"

#include <qo/base/config/Configuration.h>
#include <qo/base/ipc/SocketServerAdapter.h>
#include <qo/base/strings/Text.h>

#include <chrono>
#include <utility>
#include <vector>

namespace qo::base::ipc {

using boost::asio::ip::tcp;

namespace {

// The words "async" and "async_queue" mean the same: a queue for each connection.
bool isBlockingConfigured(const log::ContextStandard& log) {
    const std::string mode = strings::toLower(
        config::Configuration::getSection("main").getValue("socket_transfer_mode").getString(0, "async_queue"));
    if (mode == "async_thread") {
        log.error("m_TransferMode != STM_ASYNC_THREAD: not implemented, using async_queue");
    } else if (mode != "sync" && mode != "async" && mode != "async_queue") {
        log.debug("Unknown value for socket_transfer_mode: %s", mode.c_str());
    }
    return mode == "sync";
}

}  // namespace

std::unique_ptr<SocketServerAdapter> SocketServerAdapter::create(const std::type_info& owner, std::uint16_t port,
                                                                 std::size_t queueLimit) {
    const std::string name = "BoostSocketServerAdapter|" + std::to_string(port);
    const log::ContextStandard log(owner, name.c_str());
    try {
        return std::unique_ptr<SocketServerAdapter>(new SocketServerAdapter(log, port, queueLimit));
    } catch (const boost::system::system_error& error) {
        log.error("Error opening tcp socket! port=%d, err=%s", port, error.what());
        return nullptr;
    }
}

SocketServerAdapter::SocketServerAdapter(const log::ContextStandard& log, std::uint16_t port, std::size_t queueLimit)
    : m_Log(log),
      m_QueueLimit(queueLimit),
      m_IsBlocking(isBlockingConfigured(log)),
      m_EventLoop(1),
      m_Acceptor(m_EventLoop, tcp::endpoint(tcp::v4(), port)),
      m_RetryTimer(m_EventLoop) {}

SocketServerAdapter::~SocketServerAdapter() {
    m_EventLoop.stop();
    if (m_Thread.joinable()) {
        m_Thread.join();
    }
}

void SocketServerAdapter::start(IServerStreamReceiver& receiver) {
    m_Log.debug("Start BoostSocketServerAdapter Server on port %u", getPort());
    m_Receiver = &receiver;
    accept();
    // An accept or a pause is always pending, so the loop ends only when told to.
    m_Thread = std::thread([this] { runEventLoop(m_EventLoop, m_Log.getName()); });
}

void SocketServerAdapter::accept() {
    m_Acceptor.async_accept(
        [this, client = m_NextClient++](const boost::system::error_code& error, tcp::socket socket) {
            if (!error) {
                accepted(client, std::move(socket));
                accept();
                return;
            }
            m_Log.error("handleAccept() for client %u '%s'", client, error.message().c_str());
            // Most likely the process has run out of descriptors, which trying again at once doesn't mend.
            m_RetryTimer.expires_after(std::chrono::seconds(1));
            m_RetryTimer.async_wait([this](const boost::system::error_code&) { accept(); });
        });
}

void SocketServerAdapter::accepted(unsigned client, tcp::socket socket) {
    m_Log.debug("handleAccept() for client %u", client);
    const auto connection = std::make_shared<SocketConnection>(
        std::move(socket), m_QueueLimit,
        m_IsBlocking ? SocketConnection::Sending::blocking : SocketConnection::Sending::queued);
    {
        const std::lock_guard lock(m_Mutex);
        m_Connections.emplace(client, connection);
    }
    m_Receiver->clientConnected(client);
    connection->start([this, client](std::string_view data) { return m_Receiver->receive(client, data); },
                      [this, client] { closed(client); });
}

void SocketServerAdapter::closed(unsigned client) {
    {
        const std::lock_guard lock(m_Mutex);
        m_Connections.erase(client);
    }
    m_Receiver->clientDisconnected(client);
}

std::uint16_t SocketServerAdapter::getPort() const {
    boost::system::error_code ignored;
    return m_Acceptor.local_endpoint(ignored).port();
}

std::size_t SocketServerAdapter::getClientCount() const {
    const std::lock_guard lock(m_Mutex);
    return m_Connections.size();
}

void SocketServerAdapter::send(unsigned client, std::string bytes) {
    std::shared_ptr<SocketConnection> connection;
    {
        const std::lock_guard lock(m_Mutex);
        const auto found = m_Connections.find(client);
        if (found == m_Connections.end()) {
            return;
        }
        connection = found->second;
    }
    connection->send(std::move(bytes));
}

void SocketServerAdapter::sendToAll(const std::string& bytes) {
    std::vector<std::shared_ptr<SocketConnection>> connections;
    {
        const std::lock_guard lock(m_Mutex);
        for (const auto& [client, connection] : m_Connections) {
            connections.push_back(connection);
        }
    }
    for (const auto& connection : connections) {
        connection->send(bytes);
    }
}

}  // namespace qo::base::ipc
