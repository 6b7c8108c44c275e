/*
 * Lets a test play the server of any interface through proxies to the object itself. Calls go to a
 * function that the test can replace, while sign-ins are kept per attribute until the test
 * publishes a value or ends them. A test can wait for a sign-in event and then publish, because
 * the event is added after the registration is stored.
 */
#pragma once

#include "Events.h"

#include <qo/comm/Call.h>
#include <qo/comm/DynamicProxy.h>
#include <qo/comm/IService.h>
#include <qo/comm/Subscription.h>

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

/// Serves any interface as a test wants it. Thread-safe, except for setting onCall.
class TestService final : public qo::comm::IService, public std::enable_shared_from_this<TestService> {
public:
    explicit TestService(const qo::core::Agent& agent) : m_ProxyMaster(agent) {}

    // shared_from_this() throws std::bad_weak_ptr unless a shared_ptr already owns the service, so
    // make it with std::make_shared.
    qo::comm::DynamicProxy proxy() { return m_ProxyMaster.proxyTo(shared_from_this()); }
    void setAvailable(bool available) { m_ProxyMaster.setAvailable(available); }

    template <class Status>
    void publish(const qo::comm::AttributeType& attribute, Status status) {
        // Status must be the attribute's own record type. The value is made before the lock, to
        // hold the mutex for the delivery only.
        const auto value = qo::comm::Value::make(&qo::core::memory::defaultModel(), attribute);
        value->template as<Status>() = std::move(status);
        const std::lock_guard lock(m_Mutex);
        m_Registrations[&attribute].deliver(value);
    }

    void endSubscriptions(const qo::comm::AttributeType& attribute) {
        const std::lock_guard lock(m_Mutex);
        m_Registrations[&attribute].endAll();
    }

    std::function<void(qo::comm::Call)> onCall = [](qo::comm::Call call) { call.answer(); };

    /// "sign-in", "sign-out" or "unknown sign-out", each with the attribute's name.
    Events events;

private:
    void call(qo::comm::Call call) override { onCall(std::move(call)); }

    void signIn(qo::comm::Registration registration) override {
        const auto& attribute = registration.attribute();
        const std::lock_guard lock(m_Mutex);
        // Keyed by address, so publish() has to name the same attribute object, not an equal one.
        m_Registrations[&attribute].add(std::move(registration));
        events.add(std::string("sign-in ") + attribute.name);
    }

    void signOut(const qo::comm::SubscriptionLink& link) override {
        const std::lock_guard lock(m_Mutex);
        const bool known = m_Registrations[&link.attribute()].remove(link);
        events.add(std::string(known ? "sign-out " : "unknown sign-out ") + link.attribute().name);
    }

    qo::comm::ProxyMaster m_ProxyMaster;
    std::mutex m_Mutex;  // guards the registrations
    std::map<const qo::comm::AttributeType*, qo::comm::Registrations> m_Registrations;
};
