#pragma once

#include "WebsocketppConnection.h"

#include <qo/base/log/Context.h>
#include <qo/base/os/BoostThread.h>
#include <qo/iface/adaptor/jsonws/IEndpoint.h>

#include <boost/asio/io_context.hpp>

#include <cstddef>
#include <exception>
#include <functional>
#include <memory>
#include <string>
#include <typeinfo>
#include <vector>

namespace qo::iface::adaptor::jsonws {

/// What the WebSocket server and client have in common: the event loop with its thread, and the connections. Call
/// launch and end on the owner's thread, the rest on the loop's.
class WebsocketppBase : public IEndpoint, private WebsocketppConnection::Owner {
public:
    ~WebsocketppBase() override;

protected:
    using Socket = WebsocketppConnection::Socket;
    using Timer = WebsocketppConnection::Timer;

    WebsocketppBase(IConnectionUser& user, const EndpointLimits& limits, const std::type_info& owner,
                    const char* threadName);

    /// Runs the loop on a thread of its own, until it has nothing left to do or is stopped.
    void launch();

    /// Calls shutDown on the loop's thread, says goodbye to all peers, and waits for the loop's end. False if it never
    /// ran.
    bool end(const std::function<void()>& shutDown);

    /// Begins the handshake on a connected socket: as a client with the server's URL, as a server without one.
    void addConnection(Socket socket, const std::string& url = {});
    std::size_t connectionCount() const { return m_Connections.size(); }

    void opened() override {}
    virtual void closed(bool /*wasOpen*/) {}

    /// A step towards a connection has failed, and nothing follows it.
    virtual void failed(const std::exception& exception) = 0;

    const base::log::ContextStandard m_Log;
    WebsocketppConnection::Shared m_Shared;
    boost::asio::io_context m_Loop{1};

private:
    void ended(WebsocketppConnection& connection, bool wasOpen) override;
    void unfinishedGrew() override;
    void run();

    std::vector<std::shared_ptr<WebsocketppConnection>> m_Connections;
    base::os::BoostThread m_Thread;
};

}  // namespace qo::iface::adaptor::jsonws
