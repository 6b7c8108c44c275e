#pragma once

#include <qo/base/log/Context.h>
#include <qo/comm/Call.h>
#include <qo/comm/DynamicProxy.h>
#include <qo/comm/Subscription.h>
#include <qo/core/Allocator.h>
#include <qo/core/ResourcesBinder.h>
#include <qo/iface/adaptor/jsonws/Complaints.h>
#include <qo/iface/adaptor/jsonws/ProviderBase.h>
#include <qo/iface/adaptor/jsonws/ServedInterface.h>

#include <cstddef>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace qo::iface::adaptor::jsonws {

/// Serves an interface to the peers by calling its implementation in this process.
///
///     task->registerProvider(
///         Provider::create(task, com::corvane::navigation::VicsOnHorizonProvider, proxy, "DuvodarUD"));
///
/// Requests and registrations come in on the threads of their connections. Answers and values go out on the thread on
/// which the implementation gives them, and so in its order. The implementation must have an agent.
///
/// The implementation is asked for all values as long as it is available; with the setting
/// "private_json_dynamic_subscriptions" in section "interface", only while a peer wants them.
class Provider final : public ProviderBase,
                       public comm::IAvailabilityObserver,
                       public comm::ISubscriber,
                       public std::enable_shared_from_this<Provider> {
public:
    /// The provider, its calls and its subscriptions are allocated from the task's model. Throws std::bad_alloc.
    static std::shared_ptr<Provider> create(const std::shared_ptr<JsonWsCommunicationTask>& task,
                                            const ServedInterface& type, comm::DynamicProxy implementation,
                                            std::string component);

    void registered() override;
    void connectionClosed(ConnectionId connection) override;
    std::vector<std::string> secretNames() const override;

private:
    template <class>
    friend class core::Allocator;
    class Request;

    struct Attribute {
        std::mutex mutex;  // guards what follows
        std::set<ConnectionId> clients;
        comm::Subscription subscription;        // at the implementation
        std::optional<std::string> lastSignal;  // the message with the latest value
        bool mayBeStale = false;                // the subscription existed before the last change to available
    };

    Provider(const std::shared_ptr<JsonWsCommunicationTask>& task, const ServedInterface& type,
             comm::DynamicProxy implementation, std::string component);

    void availabilityChanged(bool available) override;
    void valueArrived(const comm::SubscriptionLink& link, const core::RefCountedPtr<const comm::Value>& value) override;
    void subscriptionEnded(const comm::SubscriptionLink& link) override;

    Outcome request(const std::string& method, JsonView args, const JsonText& token, ConnectionId connection,
                    Backlog::Entry entry) override;
    bool registerClient(const std::string& signal, bool forceSend, ConnectionId connection) override;
    bool unregisterClient(const std::string& signal, ConnectionId connection) override;

    void answer(const comm::PendingCall& call, const JsonText& token, ConnectionId connection);
    std::string signal(std::size_t attribute, const comm::Value& value, bool valid) const;
    void signIn(std::size_t attribute);
    void cancelClients(std::size_t attribute);
    bool addClient(std::size_t attribute, ConnectionId connection, bool forceSend, std::string standIn);
    bool removeClient(std::size_t attribute, ConnectionId connection);

    const ServedInterface& m_Type;
    const core::Agent m_Agent;                // the task's, for changes of availability
    const core::ResourcesBinder m_Resources;  // without an agent: answers and values are sent where they are given
    const comm::DynamicProxy m_Implementation;
    const std::vector<MessageAddress> m_Operations;  // in the order of the type's tables
    const std::vector<MessageAddress> m_Attributes;
    const base::log::ContextStandard m_Log;
    Complaints m_Complaints;
    const bool m_IsDynamic;
    std::vector<Attribute> m_States;  // one an attribute
};

}  // namespace qo::iface::adaptor::jsonws
