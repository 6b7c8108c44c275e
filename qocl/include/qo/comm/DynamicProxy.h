#pragma once

#include <qo/comm/IService.h>
#include <qo/core/Agent.h>

#include <memory>

namespace qo::comm {

/// Callback of DynamicProxy::subscribe(). Runs on the agent that was passed there.
class IAvailabilityObserver {
public:
    virtual void availabilityChanged(bool available) = 0;

protected:
    ~IAvailabilityObserver() = default;
};

/// A weak reference to the service of an interface, and to its availability. Once the service is destroyed, the proxy
/// is unreachable. Copies are cheap. Thread-safe.
class DynamicProxy {
public:
    DynamicProxy() = default;

    /// True if the service exists, available or not.
    bool hasTarget() const;

    /// True if the service exists and is available.
    bool isReachable() const;

    /// Notifies the observer of every change, and at once if the service is available now. Replaces an earlier
    /// subscription of that observer. False without a service.
    bool subscribe(std::weak_ptr<IAvailabilityObserver> observer, const core::Agent& agent) const;

    /// Notifications that are queued already still arrive. Destroying the observer also drops those.
    void unsubscribe(const std::weak_ptr<IAvailabilityObserver>& observer) const;

private:
    friend class PendingCall;
    friend class ProxyMaster;
    friend class Subscription;
    struct Link;

    explicit DynamicProxy(std::shared_ptr<Link> link) : m_Link(std::move(link)) {}

    std::shared_ptr<Link> m_Link;
};

/// Creates the proxies of a service and holds its availability, which is false at first. Make it a member of the
/// service. Thread-safe.
class ProxyMaster {
public:
    /// The service is called on this agent.
    explicit ProxyMaster(const core::Agent& agent);

    /// Without an agent, or with an empty one, the service is called on the client's thread: it must be thread-safe and
    /// must not block.
    ProxyMaster();

    ProxyMaster(const ProxyMaster&) = delete;
    ProxyMaster& operator=(const ProxyMaster&) = delete;
    ~ProxyMaster();

    /// Pass the service that owns this master, the same one each time.
    DynamicProxy proxyTo(const std::shared_ptr<IService>& service);

    /// Notifies the observers if the value has changed.
    void setAvailable(bool available);
    bool isAvailable() const;

private:
    std::shared_ptr<DynamicProxy::Link> m_Link;
};

}  // namespace qo::comm
