/*
 * Runs one event loop on its own thread and keeps the list of connections living on it.
 * addConnection fills the list and ended empties it, both on the loop's thread, so it needs no
 * mutex. What a handler throws goes to failed, and the loop carries on. The destructor touches the
 * list from the owner's thread, so end must have joined first.
 */
#include "WebsocketppBase.h"

#include <qo/base/memory/Insist.h>

#include <boost/asio/post.hpp>

#include <algorithm>
#include <exception>
#include <utility>

namespace qo::iface::adaptor::jsonws {

WebsocketppBase::WebsocketppBase(IConnectionUser& user, const EndpointLimits& limits, const std::type_info& owner,
                                 const char* threadName)
    : m_Log(owner),
      m_Shared{*this, user, limits, m_Log, {}},
      m_Thread(threadName) {}

WebsocketppBase::~WebsocketppBase() {
    for (const auto& connection : m_Connections) {
        // The user may still hold the outbox, whose wake posts to m_Loop, so it is closed while
        // the loop exists.
        connection->abandon();
    }
}

void WebsocketppBase::launch() {
    base::memory::insistForever([this] {
        m_Thread.start([this] {
            run();
            return false;
        });
    });
}

/// Catches exceptions itself: the thread would go on only after a second, and all connections would wait.
void WebsocketppBase::run() {
    for (;;) {
        try {
            m_Loop.run();
            return;
        } catch (const std::exception& exception) {
            failed(exception);
        }
    }
}

bool WebsocketppBase::end(const std::function<void()>& shutDown) {
    if (!m_Thread.isRunning()) {
        return false;
    }
    base::memory::insistForever([&] {
        boost::asio::post(m_Loop, [this, &shutDown] {
            shutDown();
            // Even if shutDown has stopped the loop, the current handler runs to its end, so the
            // goodbyes are still said.
            for (const auto& connection : m_Connections) {
                connection->sayGoodbye();
            }
        });
    });
    m_Thread.join();
    return true;
}

void WebsocketppBase::addConnection(Socket socket, const std::string& url) {
    m_Connections.push_back(WebsocketppConnection::create(m_Shared, std::move(socket), url));
    m_Connections.back()->open();  // whatever happens, it doesn't end before this returns
}

/// Always from a handler of its own, so the list never changes under a loop over it.
void WebsocketppBase::ended(WebsocketppConnection& connection, bool wasOpen) {
    m_Connections.erase(std::find_if(m_Connections.begin(), m_Connections.end(),
                                     [&connection](const auto& entry) { return entry.get() == &connection; }));
    closed(wasOpen);
}

void WebsocketppBase::unfinishedGrew() {
    std::size_t total = 0;
    auto* largest = m_Connections.front().get();
    for (const auto& connection : m_Connections) {
        total += connection->unfinished();
        if (connection->unfinished() > largest->unfinished()) {
            largest = connection.get();
        }
    }
    // With a limit of 100 and connections at 30, 50 and 40, the total of 120 costs the second its
    // place. One cut is enough: the largest holds at least as much as the one that just grew.
    if (total > m_Shared.limits.unfinishedOfAll) {
        largest->cutOff("closing a connection whose peer doesn't finish its message");
    }
}

}  // namespace qo::iface::adaptor::jsonws
