#include "ProxyLink.h"

#include <algorithm>

namespace qo::comm {

namespace {

void notify(const std::weak_ptr<IAvailabilityObserver>& target, const core::Agent& agent, bool available) {
    agent.post([target, available] {
        if (const auto observer = target.lock()) {
            observer->availabilityChanged(available);
        }
    });
}

}  // namespace

// Compares without lock(): the observer's destructor must not run under the mutex.
void DynamicProxy::Link::forget(const std::weak_ptr<IAvailabilityObserver>& observer) {
    const auto isObsolete = [&](const Observer& entry) {
        return entry.target.expired() || (!entry.target.owner_before(observer) && !observer.owner_before(entry.target));
    };
    observers.erase(std::remove_if(observers.begin(), observers.end(), isObsolete), observers.end());
}

bool DynamicProxy::hasTarget() const {
    return m_Link && !m_Link->service.expired();
}

bool DynamicProxy::isReachable() const {
    return m_Link && m_Link->available && !m_Link->service.expired();
}

bool DynamicProxy::subscribe(std::weak_ptr<IAvailabilityObserver> observer, const core::Agent& agent) const {
    if (!hasTarget()) {
        return false;
    }
    const std::lock_guard lock(m_Link->mutex);
    m_Link->forget(observer);
    if (m_Link->available) {
        notify(observer, agent, true);
    }
    m_Link->observers.push_back({std::move(observer), agent});
    return true;
}

void DynamicProxy::unsubscribe(const std::weak_ptr<IAvailabilityObserver>& observer) const {
    if (m_Link) {
        const std::lock_guard lock(m_Link->mutex);
        m_Link->forget(observer);
    }
}

ProxyMaster::ProxyMaster(const core::Agent& agent) : m_Link(std::make_shared<DynamicProxy::Link>(agent)) {}

ProxyMaster::ProxyMaster() : ProxyMaster(core::Agent()) {}

ProxyMaster::~ProxyMaster() {
    setAvailable(false);
}

DynamicProxy ProxyMaster::proxyTo(const std::shared_ptr<IService>& service) {
    const std::lock_guard lock(m_Link->mutex);
    if (m_Link->service.expired()) {
        m_Link->service = service;
    }
    return DynamicProxy(m_Link);
}

void ProxyMaster::setAvailable(bool available) {
    const std::lock_guard lock(m_Link->mutex);
    if (m_Link->available.exchange(available) == available) {
        return;
    }
    for (const auto& observer : m_Link->observers) {
        notify(observer.target, observer.agent, available);
    }
}

bool ProxyMaster::isAvailable() const {
    return m_Link->available;
}

}  // namespace qo::comm
