#pragma once

#include <qo/base/log/Context.h>
#include <qo/core/Agent.h>
#include <qo/iface/adaptor/jsonws/IEndpoint.h>
#include <qo/iface/adaptor/jsonws/Message.h>

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace qo::iface::adaptor::jsonws {

class ExternalServiceHandler;
class Facade;
class InterfaceStatusProvider;
class ProviderBase;

/// What becomes of one request. Exactly one of these is called, on the connection's thread; a handler that is destroyed
/// before has to end its call by itself. A view is valid only during the call.
class IMethodCallResultHandler {
public:
    virtual ~IMethodCallResultHandler() = default;
    virtual void onResult(JsonView args) = 0;
    virtual void onCustomError(JsonView error) = 0;
    virtual void onBuiltinError(BuiltinError error) = 0;  // also when the connection is lost
};

/// The values of one attribute, on the connection's thread, until the registration ends.
class ISignalReceiveHandler {
public:
    virtual ~ISignalReceiveHandler() = default;
    virtual void onSignal(JsonView args) = 0;
    virtual void onRegistrationEnded() = 0;
};

/// The hub between this process and its peers: knows the connections, what is pending on each of them, and who here
/// serves or uses which interface.
///
///     auto task = JsonWsCommunicationTask::create(agent);
///     task->addWebsocketServer(22529);
///     task->addWebsocketClient("ws://192.168.0.1:22530");
///     task->registerFacade(facade);
///     task->boot();
///
/// Created, filled, booted and finished by one owner; what is booted has to be finished before it goes. All else may be
/// called from any thread. A connection's messages are handled on the thread of its endpoint, one after the other: what
/// takes time there belongs on an agent.
class JsonWsCommunicationTask final : public std::enable_shared_from_this<JsonWsCommunicationTask>,
                                      private IConnectionUser {
public:
    /// What providers do happens on the agent.
    static std::shared_ptr<JsonWsCommunicationTask> create(core::Agent agent);
    ~JsonWsCommunicationTask();

    /// More connections to come, before the boot. Port 0 means any free one here; port() tells which, after the boot.
    void addWebsocketServer(std::uint16_t port);
    void addWebsocketClient(const std::string& url);
    std::uint16_t port() const;

    /// Opens the server and connects the clients. What can't be opened is logged, and the rest goes on.
    void boot();

    /// Says goodbye to all peers. Pending calls end as not processed, subscriptions end, nothing is sent any more.
    void finish();

    const core::Agent& agent() const { return m_Agent; }

    /// Offers an interface to the peers. False when its component and interface are served already.
    bool registerProvider(std::shared_ptr<ProviderBase> provider);

    /// Binds the facade to the first peer that offers its component and interface, again and again. False when the
    /// facade is known already. Peers are asked for what they offer when they connect.
    bool registerFacade(std::shared_ptr<Facade> facade);

    // ---- For facades. Each is false, and nothing was sent, when the connection isn't open.

    bool callMethod(ConnectionId connection, const MessageAddress& operation, const JsonText& args,
                    std::unique_ptr<IMethodCallResultHandler> handler);
    /// Also false when the connection holds a registration for this attribute; that one stays.
    bool registerSignal(ConnectionId connection, const MessageAddress& attribute,
                        std::shared_ptr<ISignalReceiveHandler> handler);
    /// The handler hears nothing of this. Also false without a registration.
    bool unregisterSignal(ConnectionId connection, const MessageAddress& attribute);

    // ---- For providers.

    /// Drops the text, with a line in the log, when the connection isn't open.
    void send(ConnectionId connection, std::string text);

    /// Tells the peers that the provider can serve its interface now, or can't.
    void providerStatusChanged(const ProviderBase& provider, bool available);
    std::vector<std::shared_ptr<ProviderBase>> providers() const;

    std::vector<std::shared_ptr<Facade>> facades() const;

private:
    struct Request {
        MessageAddress operation;
        std::unique_ptr<IMethodCallResultHandler> handler;
    };
    struct Connection {
        std::shared_ptr<IMessageQueue> queue;
        std::map<std::uint32_t, Request> requests;  // that the peer has yet to answer, by token
        std::map<MessageAddress, std::shared_ptr<ISignalReceiveHandler>> subscriptions;
    };
    struct Incoming;
    using ProviderKey = std::pair<std::string, std::string>;  // component, interface

    explicit JsonWsCommunicationTask(core::Agent agent);

    ConnectionId connectionOpened(std::shared_ptr<IMessageQueue> queue) override;
    void textReceived(ConnectionId connection, std::string text) override;
    void connectionClosed(ConnectionId connection) override;

    void processRequest(const Incoming& incoming);
    void processRegistration(const Incoming& incoming);
    void processResult(const Incoming& incoming);
    void processSignal(const Incoming& incoming);
    void processError(const Incoming& incoming);
    void refuseText(ConnectionId connection, const std::string& text, const char* problem, bool isAnswered = true);
    void refuseName(const Incoming& incoming, const char* kind);
    void warnUnexpected(const Incoming& incoming) const;

    std::shared_ptr<ProviderBase> findProvider(const std::string& component, const std::string& interface) const;
    std::unique_ptr<IMethodCallResultHandler> takeCall(const Incoming& incoming);
    std::shared_ptr<ISignalReceiveHandler> findSubscription(const Incoming& incoming, bool remove);
    void push(ConnectionId connection, IMessageQueue& queue, std::string text) const;
    std::string loggable(const std::string& text) const;

    const base::log::ContextStandard m_Log{typeid(JsonWsCommunicationTask)};
    const base::log::ContextStandard m_MessageLog{typeid(JsonWsCommunicationTask), "msg"};
    const core::Agent m_Agent;
    const std::unique_ptr<ExternalServiceHandler> m_ExternalServices;
    std::shared_ptr<InterfaceStatusProvider> m_InterfaceStatus;  // constant after create

    std::atomic<std::uint32_t> m_LastToken{0};

    mutable std::mutex m_Mutex;  // guards what follows; never held while a provider, facade or handler is called
    bool m_Started = false;
    ConnectionId m_LastConnection = 0;
    std::map<ConnectionId, Connection> m_Connections;  // the open ones
    std::map<ProviderKey, std::shared_ptr<ProviderBase>> m_Providers;
    std::vector<std::shared_ptr<Facade>> m_Facades;
    std::vector<std::string> m_SecretNames;  // operations and attributes whose args no log may show

    std::vector<std::unique_ptr<IEndpoint>> m_Endpoints;  // the owner's thread alone; last, since they call this object
};

}  // namespace qo::iface::adaptor::jsonws
