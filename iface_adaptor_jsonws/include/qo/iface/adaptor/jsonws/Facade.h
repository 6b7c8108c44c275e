#pragma once

#include <qo/base/log/Context.h>
#include <qo/comm/Call.h>
#include <qo/comm/IService.h>
#include <qo/comm/Subscription.h>
#include <qo/core/Allocator.h>
#include <qo/core/AutoPtr.h>
#include <qo/iface/adaptor/jsonws/Backlog.h>
#include <qo/iface/adaptor/jsonws/CalledInterface.h>
#include <qo/iface/adaptor/jsonws/IEndpoint.h>
#include <qo/iface/adaptor/jsonws/Message.h>

#include <atomic>
#include <cstddef>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace qo::iface::adaptor::jsonws {

class JsonWsCommunicationTask;

/// Serves an interface inside this process by sending every call and subscription to the peer that offers it. It has no
/// agent: whoever calls also writes the message, so that no other thread has to wake up for it.
///
///     auto facade = Facade::create(model, com::corvane::navigation::LifecycleFacade, "DuvodarUD");
///     task->registerFacade(facade);
///     comm::DynamicProxy lifecycle = facade->proxy();   // available while a peer offers the interface
///
/// Thread-safe, except attach, bind and unbind.
class Facade final : public comm::IService, public std::enable_shared_from_this<Facade> {
public:
    /// The facade, its handlers and its values are allocated from the model. Throws std::bad_alloc.
    static std::shared_ptr<Facade> create(core::memory::Model* model, const CalledInterface& type,
                                          std::string component);
    ~Facade();

    comm::DynamicProxy proxy() { return m_Master.proxyTo(shared_from_this()); }

    const std::string& component() const { return m_Component; }
    const std::string& interface() const { return m_Interface; }

    // ---- For the task.

    /// Call it once, before the first bind.
    void attach(const std::shared_ptr<JsonWsCommunicationTask>& task) { m_Task = task; }

    /// Call it on the connection's thread. Has no effect while another connection is bound.
    void bind(ConnectionId connection);
    /// Call it on the connection's thread. False if that connection isn't bound. What is pending there goes on.
    bool unbind(ConnectionId connection);

    /// The wire names of operations and attributes that carry secrets.
    std::vector<std::string> secretNames() const;

private:
    template <class>
    friend class core::Allocator;
    class ResultHandler;
    class SignalHandler;

    struct Attribute {
        std::mutex mutex;  // guards what follows
        comm::Registrations registrations;
        core::RefCountedPtr<const SignalHandler> source;  // our registration at the task; may outlast the subscribers
    };

    Facade(core::memory::Model* model, const CalledInterface& type, std::string component);

    void call(comm::Call call) override;
    void signIn(comm::Registration registration) override;
    void signOut(const comm::SubscriptionLink& link) override;

    core::RefCountedPtr<const SignalHandler> registerAt(ConnectionId connection, std::size_t index);
    void signalArrived(const SignalHandler& source, JsonView args, Backlog::Entry entry);
    void giveUp(std::size_t index);
    void registrationEnded(const SignalHandler& source);

    core::memory::Model* const m_Model;  // outlives its blocks, this facade among them
    const CalledInterface& m_Type;
    const std::string m_Component;
    const std::string m_Interface;
    const std::vector<MessageAddress> m_Operations;  // in the order of the type's tables
    const std::vector<MessageAddress> m_Attributes;
    const base::log::ContextStandard m_Log;
    std::vector<Attribute> m_States;  // one an attribute

    std::weak_ptr<JsonWsCommunicationTask> m_Task;  // constant once m_Connection has been set
    std::atomic<ConnectionId> m_Connection{0};      // the peer that serves the interface; 0 for none
    comm::ProxyMaster m_Master;                     // available while there is one
};

}  // namespace qo::iface::adaptor::jsonws
