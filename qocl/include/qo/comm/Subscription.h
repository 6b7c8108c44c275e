#pragma once

#include <qo/comm/DynamicProxy.h>
#include <qo/comm/InterfaceType.h>
#include <qo/core/Agent.h>
#include <qo/core/Counted.h>

#include <atomic>
#include <memory>
#include <utility>
#include <vector>

namespace qo::comm {

/// A value of an attribute. The service fills it once; from then on it is constant and shared by all who receive it.
class Value final : public core::Counted {
public:
    /// A value with a default-constructed status record. It keeps `companion` alive, by which its maker can tell when
    /// the last receiver has finished with it.
    static core::Ref<Value> make(const AttributeType& attribute, std::shared_ptr<const void> companion = {});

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

    static void operator delete(void* block) { ::operator delete(block); }

private:
    Value(const RecordType& type, void* record, std::shared_ptr<const void> companion);
    ~Value() override;

    const RecordType& m_Type;
    void* const m_Record;  // follows in the same block
    const std::shared_ptr<const void> m_Companion;
};

/// Callbacks of subscriptions. They run on the agent that was given with the subscription, and none runs after the
/// subscription has been given up.
///
/// Without an agent they run on the service's thread, under its locks: be thread-safe and quick then, and check the
/// link, since a callback may overlap the sign-out. The service must have an agent in that case.
class ISubscriber {
public:
    virtual void valueArrived(const SubscriptionLink& link, const core::Ref<const Value>& value) = 0;

    /// The service ended the subscription. Its handle may be dropped now, unless it names a newer one already.
    virtual void subscriptionEnded(const SubscriptionLink& link) = 0;

protected:
    ~ISubscriber() = default;
};

/// What the two ends of a subscription have in common, and the identity by which both know it.
class SubscriptionLink final : public core::Counted {
public:
    SubscriptionLink(const AttributeType& attribute, std::weak_ptr<ISubscriber> subscriber, core::Agent agent)
        : m_Attribute(attribute),
          m_Subscriber(std::move(subscriber)),
          m_Agent(std::move(agent)) {}

    const AttributeType& attribute() const { return m_Attribute; }

private:
    friend class Registration;
    friend class Subscription;

    const AttributeType& m_Attribute;
    const std::weak_ptr<ISubscriber> m_Subscriber;
    const core::Agent m_Agent;
    std::atomic<bool> m_Open{true};  // cleared by the end that leaves first
};

/// The subscriber's end. Letting it go signs out: no value that arrives afterwards reaches the subscriber, and the
/// service forgets it. Not thread-safe by itself.
class Subscription {
public:
    Subscription() = default;
    Subscription(Subscription&&) noexcept = default;
    Subscription& operator=(Subscription&& other) noexcept;
    ~Subscription() { signOut(); }

    /// Subscribes to the attribute behind the proxy; empty when the interface can't be reached, and then nothing
    /// follows.
    static Subscription signIn(const DynamicProxy& proxy, const AttributeType& attribute,
                               std::weak_ptr<ISubscriber> subscriber, const core::Agent& agent);

    explicit operator bool() const { return static_cast<bool>(m_Link); }
    bool is(const SubscriptionLink& link) const { return m_Link.get() == &link; }
    void signOut();

private:
    Subscription(core::Ref<SubscriptionLink> link, DynamicProxy proxy)
        : m_Link(std::move(link)),
          m_Proxy(std::move(proxy)) {}

    core::Ref<SubscriptionLink> m_Link;
    DynamicProxy m_Proxy;
};

/// The service's end. Letting it go ends the subscription, and a subscriber that hasn't left itself is told.
class Registration {
public:
    Registration() = default;
    Registration(Registration&&) noexcept = default;
    Registration& operator=(Registration&& other) noexcept;
    ~Registration() { end(); }

    const AttributeType& attribute() const { return m_Link->attribute(); }
    bool is(const SubscriptionLink& link) const { return m_Link.get() == &link; }

    /// From any thread; values arrive in the order of these calls.
    void deliver(const core::Ref<const Value>& value) const;
    void end();

private:
    friend class Subscription;

    explicit Registration(core::Ref<SubscriptionLink> link) : m_Link(std::move(link)) {}

    core::Ref<SubscriptionLink> m_Link;
};

/// The registrations of one attribute, in the order of their sign-in. The owner guards it.
class Registrations {
public:
    bool empty() const { return m_Entries.empty(); }
    void add(Registration registration) { m_Entries.push_back(std::move(registration)); }
    /// False when the link names none of them.
    bool remove(const SubscriptionLink& link);
    void deliver(const core::Ref<const Value>& value) const;
    void endAll() { m_Entries.clear(); }

private:
    std::vector<Registration> m_Entries;
};

}  // namespace qo::comm
