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
    auto& observers = m_Link->observers;
    observers.erase(std::remove_if(observers.begin(), observers.end(),
                                   [](const Link::Observer& entry) { return entry.target.expired(); }),
                    observers.end());
    if (m_Link->available) {
        notify(observer, agent, true);
    }
    observers.push_back({std::move(observer), agent});
    return true;
}

ProxyMaster::ProxyMaster(core::Agent agent) : m_Link(std::make_shared<DynamicProxy::Link>(std::move(agent))) {}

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

}  // namespace qo::comm
