#pragma once

#include <qo/base/ipc/IServerStreamReceiver.h>
#include <qo/base/log/Context.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/steady_timer.hpp>

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <typeinfo>

namespace qo::base::ipc {

class SocketConnection;

/// Listens on a TCP port and serves any number of connections, on a thread of its own, from start() to its destruction.
/// The port is open from the beginning, so a client that is early only waits.
///
///     auto adapter = SocketServerAdapter::create(typeid(Owner), 3490, 1000);
///     adapter->start(receiver);       // an IServerStreamReceiver that outlives the adapter
///     adapter->send(client, bytes);   // from any thread
///
/// "socket_transfer_mode" in section "main" says how sending treats the calling thread: with "sync" it waits for the
/// peer, however long that takes, otherwise it never does.
class SocketServerAdapter {
public:
    /// port: 0 for any free one. queueLimit: the most sends that wait for a peer that doesn't read.
    /// Null when the port can't be opened; the reason is logged under the owner's name.
    static std::unique_ptr<SocketServerAdapter> create(const std::type_info& owner, std::uint16_t port,
                                                       std::size_t queueLimit);
    ~SocketServerAdapter();

    void start(IServerStreamReceiver& receiver);

    std::uint16_t getPort() const;
    std::size_t getClientCount() const;

    /// What can't be sent, because the client has gone or too much is waiting for it, is lost.
    void send(unsigned client, std::string bytes);
    void sendToAll(const std::string& bytes);

private:
    SocketServerAdapter(const log::ContextStandard& log, std::uint16_t port, std::size_t queueLimit);

    void accept();
    void accepted(unsigned client, boost::asio::ip::tcp::socket socket);
    void closed(unsigned client);

    const log::ContextStandard m_Log;
    const std::size_t m_QueueLimit;
    const bool m_IsBlocking;

    /// Used by the adapter's thread alone once it runs.
    IServerStreamReceiver* m_Receiver = nullptr;
    unsigned m_NextClient = 0;
    boost::asio::io_context m_EventLoop;
    boost::asio::ip::tcp::acceptor m_Acceptor;
    boost::asio::steady_timer m_RetryTimer;

    /// Guards m_Connections; never held while bytes are sent or the receiver is called.
    mutable std::mutex m_Mutex;
    std::map<unsigned, std::shared_ptr<SocketConnection>> m_Connections;

    std::thread m_Thread;
};

}  // namespace qo::base::ipc
