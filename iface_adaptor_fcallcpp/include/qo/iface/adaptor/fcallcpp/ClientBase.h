#pragma once

#include <qo/comm/Call.h>
#include <qo/comm/DynamicProxy.h>
#include <qo/comm/InterfaceType.h>
#include <qo/comm/Subscription.h>
#include <qo/core/ResourcesBinder.h>

#include <cstddef>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

namespace qo::iface::adaptor::fcallcpp {

/// The callbacks of one interface, for code that doesn't know its types. The tables are in the order of the
/// interface's.
struct ClientType {
    struct Operation {
        /// Calls the callback that fits the call's outcome.
        void (*ended)(void* listener, const comm::PendingCall& call);
    };
    struct Attribute {
        void (*changed)(void* listener, const void* status);
        void (*closed)(void* listener);
    };

    const comm::InterfaceType& interface;
    const Operation* operations;
    const Attribute* attributes;
    void (*available)(void* listener, void* source);
    void (*unavailable)(void* listener, void* source);
    void (*drain)(void* listener, void* source);
};

/// Base of the objects that the SDK's getters return. Keeps the listeners with a queue each, the subscriptions and the
/// availability.
///
/// The application's threads make calls and add listeners; outcomes, values and availability arrive on the client's
/// agent, which delivers them to the listeners under the listeners' lock. Calls and subscriptions never wait for a
/// callback.
class ClientBase : public comm::ICaller,
                   public comm::ISubscriber,
                   public comm::IAvailabilityObserver,
                   public std::enable_shared_from_this<ClientBase> {
public:
    ClientBase(const ClientBase&) = delete;
    ClientBase& operator=(const ClientBase&) = delete;

    /// Hands the object to the application, which ends it with release. Call it once, right after construction.
    void open();

protected:
    /// The source is the pointer that listeners get in onAvailable and drain.
    ClientBase(const ClientType& type, void* source, comm::DynamicProxy proxy, const core::ResourcesBinder& resources);
    ~ClientBase();

    template <class Argument, class... Members>
    void call(std::size_t operation, void* context, const Members&... members) {
        call(operation, context, [&](void* storage) { ::new (storage) Argument{members...}; });
    }
    void call(std::size_t operation, void* context, comm::ArgumentMaker makeArgument);
    void subscribe(std::size_t attribute);
    void unsubscribe(std::size_t attribute);

    bool attach(void* listener);
    bool detach(void* listener);
    bool deliver(void* listener);
    void close();

private:
    /// One callback, as all listeners get it.
    struct Notification {
        enum class Kind { Ended, Changed, Closed, Available, Unavailable };

        Kind kind;
        std::size_t index = 0;           // of the operation or attribute
        core::AutoPtr<const void> what;  // the ended call or the value
    };
    class Queue;

    const core::ResourcesBinder& resources() const override { return m_Resources; }
    void callEnded(core::RefCountedPtr<const comm::PendingCall> call) override;
    void valueArrived(const comm::SubscriptionLink& link, const core::RefCountedPtr<const comm::Value>& value) override;
    void subscriptionEnded(const comm::SubscriptionLink& link) override;
    void availabilityChanged(bool available) override;

    bool isReleased();
    void notifyListeners(const Notification& notification);
    void run(void* listener, const Notification& notification) const;

    const ClientType& m_Type;
    void* const m_Source;
    const comm::DynamicProxy m_Proxy;
    const core::ResourcesBinder m_Resources;

    // Held while callbacks run, and therefore recursive: a callback may call its client again. Whoever holds it also
    // holds a counted reference to the client, dropped after unlocking, so that a callback may release the client.
    std::recursive_mutex m_ListenersMutex;  // guards the three below
    std::map<void*, Queue> m_Listeners;
    bool m_Available = false;
    std::shared_ptr<ClientBase> m_Self;  // the application's reference, until release

    std::mutex m_SubscriptionsMutex;  // guards the subscriptions; no callback runs under it
    std::vector<comm::Subscription> m_Subscriptions;
};

/// The callbacks that wait for one listener, in the order of their arrival.
class ClientBase::Queue {
public:
    bool empty() const { return m_Next == m_Notifications.size(); }
    void push(const Notification& notification) { m_Notifications.push_back(notification); }
    Notification pop();

private:
    std::vector<Notification> m_Notifications;  // emptied as a whole, so that its memory serves again
    std::size_t m_Next = 0;
};

}  // namespace qo::iface::adaptor::fcallcpp
