#pragma once

#include <qo/base/log/Context.h>
#include <qo/iface/adaptor/jsonws/IEndpoint.h>
#include <qo/iface/adaptor/jsonws/Message.h>

#include <string>
#include <vector>

namespace qo::iface::adaptor::jsonws {

class JsonWsCommunicationTask;

/// Asks each new peer which interfaces it serves, and binds the task's facades accordingly: a facade belongs to the
/// first peer that offers its interface, until that peer withdraws the offer or leaves. Other peers' offers are
/// forgotten, so the facade then waits for a new one. On the threads of the connections.
class ExternalServiceHandler {
public:
    explicit ExternalServiceHandler(JsonWsCommunicationTask& task) : m_Task(task) {}

    void connectionOpened(ConnectionId connection);
    void connectionClosed(ConnectionId connection);

private:
    class GetAvailableHandler;
    class UpdateHandler;

    void update(const std::string& component, const std::string& interface, ConnectionId connection, bool available);
    void reportOtherComponents(const std::vector<MessageAddress>& offers) const;

    const base::log::ContextStandard m_Log{typeid(ExternalServiceHandler)};
    JsonWsCommunicationTask& m_Task;  // the owner
};

}  // namespace qo::iface::adaptor::jsonws
