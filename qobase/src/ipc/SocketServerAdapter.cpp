/*
 * Accepts TCP connections on one port and passes their bytes to a receiver, with a number for each
 * client. start() names the receiver; the service thread then accepts, puts the sockets into
 * m_Connections and removes them when their connections end. Other threads may send at the same
 * time, so m_Mutex guards the map. It is released before a connection's send or a receiver's
 * callback, as these may take long or come back here. stop() ends the connections but leaves the
 * port open, so runServiceThread() can serve again; the destructor closes it.
 */
#include "SocketConnection.h"

#include <qo/base/config/Configuration.h>
#include <qo/base/ipc/SocketServerAdapter.h>
#include <qo/base/ipc/Sockets.h>
#include <qo/base/log/Assertion.h>
#include <qo/base/strings/Text.h>

#include <algorithm>
#include <utility>

namespace qo::base::ipc {

using boost::asio::ip::tcp;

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

// m_Port is read back from the acceptor: with port 0 the system picks a free one, and this is
// where its number becomes known.
SocketServerAdapter::SocketServerAdapter(const log::ContextStandard& log, std::uint16_t port, std::size_t queueLimit)
    : m_Log(log),
      m_QueueLimit(queueLimit),
      m_TransferMode(readTransferMode()),
      m_EventLoop(log),
      m_Acceptor(listenOn(m_EventLoop.context(), port)),
      m_Port(m_Acceptor.local_endpoint().port()),
      m_RetryTimer(m_EventLoop.context()) {
    m_Log.debug("Start BoostSocketServerAdapter on port %u transfer mode %d", port, m_TransferMode);
}

// Upper and lower case are alike, so "SYNC" selects STM_SYNC. An unset value, an unknown one and
// async_thread end in STM_ASYNC_QUEUE. The function already logs, so m_Log has to be initialised
// before m_TransferMode.
SocketServerAdapter::TransferMode SocketServerAdapter::readTransferMode() const {
    const std::string mode = strings::toLower(
        config::Configuration::getSection("main").getValue("socket_transfer_mode").getString(0, "async_queue"));
    if (mode == "sync") {
        return STM_SYNC;
    }
    if (mode == "async") {
        return STM_ASYNC;
    }
    if (mode == "async_thread") {
        m_Log.error("m_TransferMode != STM_ASYNC_THREAD: not implemented, using async_queue");
    } else if (mode != "async_queue") {
        m_Log.debug("Unknown value for socket_transfer_mode: %s", mode.c_str());
    }
    return STM_ASYNC_QUEUE;
}

SocketServerAdapter::~SocketServerAdapter() {
    stop();
    stopListening(m_Acceptor);
}

void SocketServerAdapter::start(IServerStreamReceiver& receiver, bool runThread) {
    if (m_Receiver) {
        log::assertionFailed(__FILE__, __LINE__, "m_Server == 0");
    }
    m_Receiver = &receiver;
    m_Log.debug("Start BoostSocketServerAdapter Server on port %u", m_Port);
    if (runThread) {
        runServiceThread();
    }
}

void SocketServerAdapter::runServiceThread() {
    QO_ASSERT(m_Receiver);
    if (m_EventLoop.isRunning()) {
        return;
    }
    m_Log.debug("runServiceThread");
    m_EventLoop.start(
        [this] {
            m_IsServing = true;
            startAccept();
        },
        [this] { closeAll(); });
}

void SocketServerAdapter::stop() {
    m_EventLoop.stop();
}

void SocketServerAdapter::flush(std::chrono::milliseconds timeout) {
    m_EventLoop.waitUntil(
        [this] {
            const Connections open = connections();
            return std::none_of(open.begin(), open.end(), [](const auto& entry) { return entry.second->isWriting(); });
        },
        timeout);
}

void SocketServerAdapter::startAccept() {
    // Failed and refused attempts use up a number too: if 5 fails, the next client is 6. So a late
    // message for an old number doesn't reach the client that comes next.
    const unsigned client = m_NextClient++;
    m_Log.debug("startAccept() on client %u", client);
    asyncAccept(m_EventLoop.context(), m_Acceptor, [this, client](const auto& error, tcp::socket socket) {
        if (!m_IsServing) {
            return;
        }
        if (error) {
            m_Log.error("handleAccept() for client %u '%s'", client, error.message().c_str());
            acceptLater();
        } else {
            handleAccept(client, std::move(socket));
        }
    });
}

// Most likely the process has run out of descriptors; trying again at once would spin.
void SocketServerAdapter::acceptLater() {
    m_RetryTimer.expires_after(std::chrono::seconds(1));
    m_RetryTimer.async_wait([this](const boost::system::error_code&) {
        if (m_IsServing) {
            startAccept();
        }
    });
}

void SocketServerAdapter::handleAccept(unsigned client, tcp::socket socket) {
    m_Log.debug("handleAccept() for client %u", client);
    // Accepting goes on first, so neither a refusal nor an exception below can stop it. A refused
    // socket is closed by its destructor on return.
    startAccept();
    if (getClientCount() >= maxClients) {
        m_Log.warn(&m_Refusals, "Client %u is refused: there are %zu connections already", client, maxClients);
        return;
    }
    // Only STM_SYNC makes send() block; the other two modes both queue.
    const auto connection = std::make_shared<SocketConnection>(
        std::move(socket), m_QueueLimit,
        m_TransferMode == STM_SYNC ? SocketConnection::Sending::blocking : SocketConnection::Sending::queued);
    {
        const std::lock_guard lock(m_Mutex);
        // Stored before the receiver hears of the client, so a reply sent from clientConnected()
        // finds it.
        m_Connections.emplace(client, connection);
    }
    connection->start([this, client](std::string_view data) { return m_Receiver->receive(client, data); },
                      [this, client] { removeConnection(client); });
    // No data can come earlier: the read begun by start() is handled on this thread, after this
    // call has returned.
    m_Receiver->clientConnected(client);
}

void SocketServerAdapter::removeConnection(unsigned client) {
    std::unique_lock lock(m_Mutex);
    // The entry must be there: m_Ended comes once per connection, and not after the shutDown() in
    // closeAll(). The receiver is called without the lock, as it may call send() or
    // getClientCount().
    const auto connection = std::move(m_Connections.extract(client).mapped());
    lock.unlock();
    connection->shutDown();
    if (connection->hasStalled()) {
        m_Log.warn("Client %u doesn't read, its connection is closed", client);
    }
    m_Receiver->clientDisconnected(client);
}

void SocketServerAdapter::closeAll() {
    m_IsServing = false;
    m_RetryTimer.cancel();
    boost::system::error_code ignored;
    m_Acceptor.cancel(ignored);
    const std::lock_guard lock(m_Mutex);
    for (const auto& [client, connection] : m_Connections) {
        // shutDown() calls nobody back, so the lock can stay held, and the receiver gets no
        // clientDisconnected() for these clients.
        connection->shutDown();
    }
    m_Connections.clear();
}

SocketServerAdapter::Connections SocketServerAdapter::connections() const {
    const std::lock_guard lock(m_Mutex);
    return m_Connections;
}

std::size_t SocketServerAdapter::getClientCount() const {
    const std::lock_guard lock(m_Mutex);
    return m_Connections.size();
}

void SocketServerAdapter::send(unsigned client, std::string bytes) {
    std::unique_lock lock(m_Mutex);
    const auto found = m_Connections.find(client);
    if (found == m_Connections.end()) {
        return;
    }
    const auto connection = found->second;
    // A blocking send may take a second and must not hold up other threads; the copied pointer
    // keeps the connection alive. If the connection refuses the bytes, they are dropped.
    lock.unlock();
    connection->send(std::make_shared<const std::string>(std::move(bytes)));
}

void SocketServerAdapter::sendToAll(std::string bytes) {
    const auto shared = std::make_shared<const std::string>(std::move(bytes));
    for (const auto& [client, connection] : connections()) {
        connection->send(shared);
    }
}

}  // namespace qo::base::ipc
