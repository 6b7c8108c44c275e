#pragma once

#include <qo/iface/adaptor/jsonws/Backlog.h>
#include <qo/iface/adaptor/jsonws/IEndpoint.h>
#include <qo/iface/adaptor/jsonws/Message.h>

#include <atomic>
#include <memory>
#include <string>
#include <vector>

namespace qo::iface::adaptor::jsonws {

class JsonWsCommunicationTask;

/// Base of the classes that serve an interface to the peers. It sends the errors for messages that can't be served. The
/// task calls the handle... functions and connectionClosed on the thread of the connection.
class ProviderBase {
public:
    ProviderBase(const ProviderBase&) = delete;
    ProviderBase& operator=(const ProviderBase&) = delete;
    virtual ~ProviderBase() = default;

    const std::string& component() const { return m_Component; }
    const std::string& interface() const { return m_Interface; }

    /// Whether requests can be served now. From any thread.
    bool isConnected() const { return m_Connected; }

    /// Called once, when the task has accepted the provider.
    virtual void registered() {}

    /// Each is false when the message couldn't be served; the peer has been told. The entry is kept until the
    /// request is answered; without one, a request that would have to wait is refused.
    bool handleRequest(const std::string& method, JsonView args, const JsonText& token, ConnectionId connection,
                       Backlog::Entry entry);
    bool handleRegister(const std::string& signal, bool forceSend, ConnectionId connection);
    bool handleUnregister(const std::string& signal, ConnectionId connection);

    virtual void connectionClosed(ConnectionId connection) = 0;

    /// The wire names of operations and attributes that carry secrets.
    virtual std::vector<std::string> secretNames() const { return {}; }

protected:
    enum class Outcome { Served, Refused, Unknown };

    ProviderBase(const std::shared_ptr<JsonWsCommunicationTask>& task, std::string component, std::string interface)
        : m_Task(task),
          m_Component(std::move(component)),
          m_Interface(std::move(interface)) {}

    virtual Outcome request(const std::string& method, JsonView args, const JsonText& token, ConnectionId connection,
                            Backlog::Entry entry) = 0;

    /// These are false when there is no such signal.
    virtual bool registerClient(const std::string& signal, bool forceSend, ConnectionId connection) = 0;
    virtual bool unregisterClient(const std::string& signal, ConnectionId connection) = 0;

    /// Announces a change to the peers. False if there was none.
    bool setConnected(bool connected);

    MessageAddress address(const std::string& member) const { return {m_Component, m_Interface + '.' + member}; }

    /// From any thread. Does nothing once the task is gone.
    void send(ConnectionId connection, std::string text) const;

    const std::weak_ptr<JsonWsCommunicationTask> m_Task;  // which owns this object

private:
    bool checkConnected(const std::string& signal, ConnectionId connection) const;
    bool checkKnown(bool known, const std::string& signal, ConnectionId connection) const;

    const std::string m_Component;
    const std::string m_Interface;
    std::atomic<bool> m_Connected{false};
};

}  // namespace qo::iface::adaptor::jsonws
