#pragma once

#include <qo/base/log/Context.h>
#include <qo/core/Allocator.h>
#include <qo/core/AutoPtr.h>
#include <qo/core/ResourcesBinder.h>
#include <qo/iface/adaptor/jsonws/Backlog.h>
#include <qo/iface/adaptor/jsonws/Complaints.h>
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

/// Receives the outcome of one request. Exactly one function is called, on the connection's thread. A handler that is
/// destroyed before that has to end its call itself. A view is valid only during the call.
class IMethodCallResultHandler {
public:
    virtual ~IMethodCallResultHandler() = default;
    virtual void onResult(JsonView args) = 0;
    virtual void onCustomError(JsonView error) = 0;
    virtual void onBuiltinError(BuiltinError error) = 0;  // also when the connection is lost
};

/// Receives the values of one attribute, on the connection's thread, until the registration ends.
class ISignalReceiveHandler {
public:
    virtual ~ISignalReceiveHandler() = default;
    /// Keep the entry for as long as the value waits for the application. Without one the value must not wait.
    virtual void onSignal(JsonView args, Backlog::Entry entry) = 0;
    virtual void onRegistrationEnded() = 0;
};

/// The hub between this process and its peers: knows the connections, what is pending on each of them, and who here
/// serves or uses which interface.
///
///     auto task = JsonWsCommunicationTask::create(resources);
///     task->addWebsocketServer(22529);
///     task->addWebsocketClient("ws://192.168.0.1:22530");
///     task->registerFacade(facade);
///     task->boot();
///
/// Add endpoints, boot and finish on one thread, and finish a booted task before destroying it. The rest is
/// thread-safe. A connection's messages are handled on the thread of its endpoint, one after the other: post what takes
/// time to an agent.
class JsonWsCommunicationTask final : public std::enable_shared_from_this<JsonWsCommunicationTask>,
                                      private IConnectionUser {
public:
    /// The task and its providers are allocated from the model. Providers follow the availability of their
    /// implementations on the agent. Throws std::bad_alloc.
    static std::shared_ptr<JsonWsCommunicationTask> create(const core::ResourcesBinder& resources,
                                                           const EndpointLimits& endpointLimits = {},
                                                           const BacklogLimits& backlogLimits = {});
    ~JsonWsCommunicationTask();

    /// Call these before boot. Port 0 means any free one; port() tells which, after boot.
    void addWebsocketServer(std::uint16_t port);
    void addWebsocketClient(const std::string& url);
    std::uint16_t port() const;

    /// Opens the server and connects the clients. What can't be opened is logged, and the rest goes on.
    void boot();

    /// Says goodbye to all peers. Pending calls end as not processed, subscriptions end, nothing is sent any more.
    void finish();

    const core::ResourcesBinder& resources() const { return m_Resources; }

    /// Offers an interface to the peers. False when its component and interface are served already.
    bool registerProvider(std::shared_ptr<ProviderBase> provider);

    /// Binds the facade to a peer that offers its component and interface, whenever there is one. Call it before boot:
    /// peers are asked for their offers when they connect. False if the facade was registered before.
    bool registerFacade(std::shared_ptr<Facade> facade);

    // ---- For facades. Each is false, and nothing was sent, when the connection isn't open.

    /// Keep `operation` alive until the handler is gone.
    bool callMethod(ConnectionId connection, const MessageAddress& operation, const JsonText& args,
                    core::AutoPtr<IMethodCallResultHandler> handler);
    /// Also false when the connection holds a registration for this attribute; that one stays.
    bool registerSignal(ConnectionId connection, const MessageAddress& attribute,
                        core::AutoPtr<ISignalReceiveHandler> handler);
    /// Doesn't call the handler. Also false without a registration.
    bool unregisterSignal(ConnectionId connection, const MessageAddress& attribute);

    // ---- For providers.

    /// Drops the text, with a line in the log, when the connection isn't open.
    void send(ConnectionId connection, std::string text);

    /// Tells the peers that the provider can serve its interface now, or can't.
    void providerStatusChanged(const ProviderBase& provider, bool available);
    std::vector<std::shared_ptr<ProviderBase>> providers() const;

    std::vector<std::shared_ptr<Facade>> facades() const;

private:
    template <class>
    friend class core::Allocator;

    struct Request {
        const MessageAddress* operation;  // kept alive by who called
        core::AutoPtr<IMethodCallResultHandler> handler;
    };
    struct Connection {
        std::shared_ptr<IMessageQueue> queue;
        std::shared_ptr<Backlog> backlog;
        std::map<std::uint32_t, Request> requests;  // that the peer has yet to answer, by token
        std::map<MessageAddress, core::AutoPtr<ISignalReceiveHandler>> subscriptions;
    };
    struct Incoming;
    struct Loggable;
    using ProviderKey = std::pair<std::string, std::string>;  // component, interface

    JsonWsCommunicationTask(const core::ResourcesBinder& resources, const EndpointLimits& endpointLimits,
                            const BacklogLimits& backlogLimits);

    ConnectionId connectionOpened(std::shared_ptr<IMessageQueue> queue) override;
    void textReceived(ConnectionId connection, std::string text) override;
    void connectionClosed(ConnectionId connection) override;
    bool mayRead(ConnectionId connection) override;

    void processRequest(const Incoming& incoming);
    void processRegistration(const Incoming& incoming);
    void processResult(const Incoming& incoming);
    void processSignal(const Incoming& incoming);
    void processError(const Incoming& incoming);
    void refuseText(ConnectionId connection, const std::string& text, const char* problem, bool isAnswered = true);
    void refuseName(const Incoming& incoming, const char* kind);
    void warnUnexpected(const Incoming& incoming);

    Connection* find(ConnectionId connection);
    std::shared_ptr<ProviderBase> findProvider(const std::string& component, const std::string& interface) const;
    core::AutoPtr<IMethodCallResultHandler> takeCall(const Incoming& incoming);
    core::AutoPtr<ISignalReceiveHandler> findSubscription(const Incoming& incoming);
    core::AutoPtr<ISignalReceiveHandler> takeSubscription(const Incoming& incoming);
    Backlog::Entry admit(const Incoming& incoming, Backlog::Kind kind);
    void push(ConnectionId connection, IMessageQueue& queue, std::string text) const;
    bool namesSecret(const std::string& text) const;

    const base::log::ContextStandard m_Log{typeid(JsonWsCommunicationTask)};
    const base::log::ContextStandard m_MessageLog{typeid(JsonWsCommunicationTask), "msg"};
    Complaints m_Complaints;
    const core::ResourcesBinder m_Resources;
    const EndpointLimits m_EndpointLimits;
    const BacklogLimits m_BacklogLimits;
    const Backlog::Total m_BacklogOfAll = std::make_shared<std::atomic<std::size_t>>(0);
    const std::shared_ptr<ExternalServiceHandler> m_ExternalServices;
    std::shared_ptr<InterfaceStatusProvider> m_InterfaceStatus;  // constant after create

    mutable std::mutex m_Mutex;  // guards what follows; never held while a provider, facade or handler is called
    bool m_Started = false;
    ConnectionId m_LastConnection = 0;
    std::uint32_t m_LastToken = 0;
    std::map<ConnectionId, Connection> m_Connections;  // the open ones
    std::map<ProviderKey, std::shared_ptr<ProviderBase>> m_Providers;
    std::vector<std::shared_ptr<Facade>> m_Facades;
    std::vector<std::string> m_SecretNames;  // operations and attributes whose content no log may show

    std::vector<std::unique_ptr<IEndpoint>> m_Endpoints;  // the owner's thread alone; last, since they call this object
};

}  // namespace qo::iface::adaptor::jsonws
