#pragma once

#include <qo/base/log/Context.h>
#include <qo/core/AutoPtr.h>
#include <qo/iface/adaptor/jsonws/Complaints.h>
#include <qo/iface/adaptor/jsonws/IEndpoint.h>
#include <qo/iface/adaptor/jsonws/Message.h>

#include <map>
#include <mutex>

namespace qo::iface::adaptor::jsonws {

class JsonWsCommunicationTask;

/// Asks each new peer which interfaces it serves, and binds the task's facades accordingly: a facade belongs to the
/// first peer that offers its interface. When that peer withdraws the offer or leaves, the others are asked again.
/// Call it on the thread of the connection that is named.
class ExternalServiceHandler {
public:
    explicit ExternalServiceHandler(JsonWsCommunicationTask& task);

    /// Throws std::bad_alloc before anything is sent.
    void connectionOpened(ConnectionId connection);
    void connectionClosed(ConnectionId connection);

    /// The operation by which peers are asked.
    const MessageAddress& question() const { return m_Question; }

private:
    class GetAvailableHandler;
    class Offers;
    class UpdateHandler;

    struct Peer {
        core::RefCountedPtr<GetAvailableHandler> handler;  // of every answer, so that asking again takes no memory
        bool isAsked = true;                               // until it has answered
    };

    void ask(const core::RefCountedPtr<GetAvailableHandler>& handler);
    void askOthers(ConnectionId connection);
    void answered(ConnectionId connection);

    const base::log::ContextStandard m_Log{typeid(ExternalServiceHandler)};
    Complaints m_Complaints;
    JsonWsCommunicationTask& m_Task;  // the owner
    const MessageAddress m_Question;

    std::mutex m_Mutex;  // guards the peers
    std::map<ConnectionId, Peer> m_Peers;
};

}  // namespace qo::iface::adaptor::jsonws
