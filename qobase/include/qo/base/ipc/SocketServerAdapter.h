#pragma once

#include <qo/base/ipc/EventLoop.h>
#include <qo/base/ipc/IServerStreamReceiver.h>
#include <qo/base/ipc/IServerStreamSender.h>
#include <qo/base/log/Context.h>
#include <qo/base/log/Limiter.h>

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/steady_timer.hpp>

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <typeinfo>

namespace qo::base::ipc {

class SocketConnection;

/// Listens on a TCP port and serves its connections, on a thread of its own. The port is open for as long as the object
/// lives, so a client that comes before start() waits.
///
///     auto adapter = SocketServerAdapter::create(typeid(Owner), 3490, 1000);
///     adapter->start(receiver);  // an IServerStreamReceiver
///     adapter->sendToAll("hello");
///
/// Sending queues the bytes and never waits, unless "socket_transfer_mode" in section "main" is "sync". Then it waits
/// until the operating system has taken them, and closes the connection of a client for which that takes over a second.
///
/// The sends, flush and the getters are thread-safe. Call the rest from one thread at a time, and not from the
/// receiver's callbacks.
class SocketServerAdapter final : public IServerStreamSender {
public:
    /// A further connection is closed at once. Without a limit, anybody could use up the process's descriptors.
    static constexpr std::size_t maxClients = 64;

    /// Port 0 takes any free one. `queueLimit` is the number of sends that may wait for one slow client. Null if the
    /// port can't be opened; the reason is logged under the owner's name.
    static std::unique_ptr<SocketServerAdapter> create(const std::type_info& owner, std::uint16_t port,
                                                       std::size_t queueLimit);
    ~SocketServerAdapter();

    /// Call it once, and keep the receiver alive until the adapter has stopped. Without `runThread`, nothing is served
    /// before runServiceThread().
    void start(IServerStreamReceiver& receiver, bool runThread = true);

    /// Does nothing if the thread runs already.
    void runServiceThread();

    /// Closes all connections and joins the thread; what waits to be sent is lost.
    void stop();

    /// Waits, for `timeout` at most, until the operating system has taken all that was sent. Clients that have just
    /// connected are reported to the receiver first.
    void flush(std::chrono::milliseconds timeout);

    std::uint16_t getPort() const { return m_Port; }
    std::size_t getClientCount() const;

    void send(unsigned client, std::string bytes) override;
    void sendToAll(std::string bytes);

private:
    using Connections = std::map<unsigned, std::shared_ptr<SocketConnection>>;

    /// The numbers appear in the log. Both asynchronous modes work with a queue for each connection.
    enum TransferMode { STM_SYNC, STM_ASYNC, STM_ASYNC_QUEUE };

    SocketServerAdapter(const log::ContextStandard& log, std::uint16_t port, std::size_t queueLimit);

    TransferMode readTransferMode() const;
    void startAccept();
    void acceptLater();
    void handleAccept(unsigned client, boost::asio::ip::tcp::socket socket);
    void removeConnection(unsigned client);
    void closeAll();
    Connections connections() const;

    const log::ContextStandard m_Log;
    const std::size_t m_QueueLimit;
    const TransferMode m_TransferMode;
    IServerStreamReceiver* m_Receiver = nullptr;  // set before the thread runs
    EventLoop m_EventLoop;

    // The adapter's thread alone, except the constant.
    boost::asio::ip::tcp::acceptor m_Acceptor;
    const std::uint16_t m_Port;
    boost::asio::steady_timer m_RetryTimer;
    unsigned m_NextClient = 0;
    bool m_IsServing = false;
    log::LimitExponentially m_Refusals;

    mutable std::mutex m_Mutex;  // guards m_Connections; never held while bytes are sent or the receiver is called
    Connections m_Connections;
};

}  // namespace qo::base::ipc
