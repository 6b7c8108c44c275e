#include "ProxyLink.h"

#include <qo/comm/Subscription.h>

#include <algorithm>
#include <new>

namespace qo::comm {

namespace {

template <class Callable>
void runOn(const core::Agent& agent, Callable&& callable) {
    if (agent) {
        agent.post(std::forward<Callable>(callable));
    } else {
        callable();
    }
}

}  // namespace

Value::Value(const RecordType& type, void* record, std::shared_ptr<const void> companion)
    : m_Type(type),
      m_Record(record),
      m_Companion(std::move(companion)) {
    m_Type.construct(m_Record);
}

Value::~Value() {
    m_Type.destroy(m_Record);
}

core::RefCountedPtr<Value> Value::make(core::memory::Model* model, const AttributeType& attribute,
                                       std::shared_ptr<const void> companion) {
    const std::size_t record = core::memory::alignUp(sizeof(Value));
    const auto construct = [&](std::byte* storage) {
        return ::new (storage) Value(*attribute.status, storage + record, std::move(companion));
    };
    return core::makeRefCountedSized<Value>(model, record + attribute.status->size, construct);
}

Subscription& Subscription::operator=(Subscription&& other) noexcept {
    if (this != &other) {
        signOut();
        m_Link = std::move(other.m_Link);
        m_Proxy = std::move(other.m_Proxy);
    }
    return *this;
}

Subscription Subscription::signIn(const DynamicProxy& proxy, const AttributeType& attribute,
                                  std::weak_ptr<ISubscriber> subscriber, const core::ResourcesBinder& resources) {
    if (!proxy.isReachable()) {
        return {};
    }
    const auto link =
        core::makeRefCounted<SubscriptionLink>(resources.model, attribute, std::move(subscriber), resources.agent);
    if (!link) {
        return {};
    }
    auto job = core::makeJob([service = proxy.m_Link->service, registration = Registration(link)]() mutable {
        if (const auto target = service.lock()) {
            target->signIn(std::move(registration));
        }
    });
    if (!proxy.m_Link->post(std::move(job))) {
        link->m_IsOpen = false;  // keeps the job's registration from calling subscriptionEnded
        return {};
    }
    return Subscription(link, proxy);
}

void Subscription::signOut() {
    const auto link = std::move(m_Link);
    if (!link || !link->m_IsOpen.exchange(false)) {
        return;
    }
    const auto proxy = std::move(m_Proxy);
    proxy.m_Link->post(core::makeJob([service = proxy.m_Link->service, link] {
        if (const auto target = service.lock()) {
            target->signOut(*link);
        }
    }));
}

Registration& Registration::operator=(Registration&& other) noexcept {
    if (this != &other) {
        end();
        m_Link = std::move(other.m_Link);
    }
    return *this;
}

void Registration::deliver(const core::RefCountedPtr<const Value>& value) const {
    if (!m_Link->m_IsOpen) {
        return;
    }
    // Captured as plain `value`, it would be const, and each move of the lambda would change its count twice.
    runOn(m_Link->m_Agent, [link = m_Link, value = value] {
        const auto subscriber = link->m_Subscriber.lock();
        if (subscriber && link->m_IsOpen) {
            subscriber->valueArrived(*link, value);
        }
    });
}

void Registration::end() {
    const auto link = std::move(m_Link);
    if (!link || !link->m_IsOpen) {
        return;
    }
    runOn(link->m_Agent, [link] {
        const auto subscriber = link->m_Subscriber.lock();
        if (subscriber && link->m_IsOpen.exchange(false)) {
            subscriber->subscriptionEnded(*link);
        }
    });
}

bool Registrations::remove(const SubscriptionLink& link) {
    const auto entry = std::find_if(m_Entries.begin(), m_Entries.end(),
                                    [&link](const Registration& registration) { return registration.is(link); });
    if (entry == m_Entries.end()) {
        return false;
    }
    m_Entries.erase(entry);
    return true;
}

void Registrations::deliver(const core::RefCountedPtr<const Value>& value) const {
    for (const auto& registration : m_Entries) {
        registration.deliver(value);
    }
}

}  // namespace qo::comm
