#pragma once

#include <qo/comm/DynamicProxy.h>
#include <qo/comm/InterfaceType.h>
#include <qo/core/AutoPtr.h>
#include <qo/core/ResourcesBinder.h>

#include <atomic>
#include <memory>
#include <utility>
#include <vector>

namespace qo::comm {

/// A value of an attribute, shared by all subscribers. Fill it before delivering it, and don't change it afterwards.
class Value final {
public:
    /// Creates a value with a default-constructed status record. `companion` is released with the value: use it to
    /// learn when the last subscriber is done. The result is empty if there is no memory.
    static core::RefCountedPtr<Value> make(core::memory::Model* model, const AttributeType& attribute,
                                           std::shared_ptr<const void> companion = {});

    Value(const Value&) = delete;
    Value& operator=(const Value&) = delete;
    ~Value();

    void* record() { return m_Record; }
    const void* record() const { return m_Record; }
    template <class Status>
    Status& as() {
        return *static_cast<Status*>(m_Record);
    }
    template <class Status>
    const Status& as() const {
        return *static_cast<const Status*>(m_Record);
    }

private:
    Value(const RecordType& type, void* record, std::shared_ptr<const void> companion);

    const RecordType& m_Type;
    void* const m_Record;  // follows in the same block
    const std::shared_ptr<const void> m_Companion;
};

/// Callbacks of subscriptions. They run on the agent that was passed to Subscription::signIn(), and none starts
/// after the sign-out.
///
/// Without an agent they run on the service's thread, under its locks: be thread-safe and don't block then, and
/// check the link, since a callback may overlap the sign-out. The service must have an agent in that case.
class ISubscriber {
public:
    virtual void valueArrived(const SubscriptionLink& link, const core::RefCountedPtr<const Value>& value) = 0;

    /// The service has ended the subscription. Check Subscription::is() before dropping yours: it may be a newer one.
    virtual void subscriptionEnded(const SubscriptionLink& link) = 0;

protected:
    ~ISubscriber() = default;
};

/// Identifies one subscription to both of its ends; see Subscription::is() and Registration::is(). Thread-safe.
class SubscriptionLink final {
public:
    /// For Subscription::signIn().
    SubscriptionLink(const AttributeType& attribute, std::weak_ptr<ISubscriber> subscriber, core::Agent agent)
        : m_Attribute(attribute),
          m_Subscriber(std::move(subscriber)),
          m_Agent(std::move(agent)) {}

    const AttributeType& attribute() const { return m_Attribute; }

private:
    friend class Registration;
    friend class Subscription;

    std::atomic<bool> m_IsOpen{true};  // cleared by the end that leaves first
    const AttributeType& m_Attribute;
    const std::weak_ptr<ISubscriber> m_Subscriber;
    const core::Agent m_Agent;  // the subscriber's
};

/// The subscriber's end of a subscription. The destructor signs out. Use it from one thread at a time.
class Subscription {
public:
    Subscription() = default;
    Subscription(Subscription&&) noexcept = default;
    Subscription& operator=(Subscription&& other) noexcept;
    ~Subscription() { signOut(); }

    /// Subscribes to an attribute of the proxy's service. If that is unreachable or there is no memory, the result is
    /// empty and no callback follows.
    [[nodiscard]] static Subscription signIn(const DynamicProxy& proxy, const AttributeType& attribute,
                                             std::weak_ptr<ISubscriber> subscriber,
                                             const core::ResourcesBinder& resources);

    explicit operator bool() const { return static_cast<bool>(m_Link); }
    bool is(const SubscriptionLink& link) const { return m_Link.get() == &link; }

    /// Drops the values that are still queued, and tells the service. Does nothing if the subscription is empty.
    void signOut();

private:
    Subscription(core::RefCountedPtr<SubscriptionLink> link, DynamicProxy proxy)
        : m_Link(std::move(link)),
          m_Proxy(std::move(proxy)) {}

    core::RefCountedPtr<SubscriptionLink> m_Link;
    DynamicProxy m_Proxy;
};

/// The service's end of a subscription. The destructor calls end(). Use it from any thread, but from one at a time.
class Registration {
public:
    Registration() = default;
    Registration(Registration&&) noexcept = default;
    Registration& operator=(Registration&& other) noexcept;
    ~Registration() { end(); }

    const AttributeType& attribute() const { return m_Link->attribute(); }
    bool is(const SubscriptionLink& link) const { return m_Link.get() == &link; }

    /// Values arrive in the order of these calls. Don't call it, or attribute(), on an empty registration.
    void deliver(const core::RefCountedPtr<const Value>& value) const;

    /// Calls subscriptionEnded(), unless the subscriber has signed out. Leaves the registration empty.
    void end();

private:
    friend class Subscription;

    explicit Registration(core::RefCountedPtr<SubscriptionLink> link) : m_Link(std::move(link)) {}

    core::RefCountedPtr<SubscriptionLink> m_Link;
};

/// The registrations of one attribute, in the order of their sign-in. Not thread-safe.
class Registrations {
public:
    bool empty() const { return m_Entries.empty(); }
    void add(Registration registration) { m_Entries.push_back(std::move(registration)); }

    /// False if the link belongs to none of them.
    bool remove(const SubscriptionLink& link);
    void deliver(const core::RefCountedPtr<const Value>& value) const;
    void endAll() { m_Entries.clear(); }

private:
    std::vector<Registration> m_Entries;
};

}  // namespace qo::comm
