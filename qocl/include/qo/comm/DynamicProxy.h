#pragma once

#include <qo/comm/IService.h>
#include <qo/core/Agent.h>

#include <memory>

namespace qo::comm {

/// Hears whether an interface can be reached. Called on the agent that was given with the subscription.
class IAvailabilityObserver {
public:
    virtual void availabilityChanged(bool available) = 0;

protected:
    ~IAvailabilityObserver() = default;
};

/// A reference to whoever serves an interface, whose availability changes at run time.
///
/// Copies are equal and cheap, and may be used from any thread. A proxy doesn't keep its service alive: once the
/// service is gone, the proxy reaches nothing.
class DynamicProxy {
public:
    DynamicProxy() = default;

    /// Whether a service exists, available or not.
    bool hasTarget() const;

    /// Whether a call made now would be carried to the service.
    bool isReachable() const;

    /// Tells the observer every change from now on, and the present state if the interface is available. An observer
    /// that has been destroyed hears nothing more, not even what is queued already. False without a service.
    bool subscribe(std::weak_ptr<IAvailabilityObserver> observer, const core::Agent& agent) const;

private:
    friend class PendingCall;
    friend class ProxyMaster;
    friend class Subscription;
    struct Link;

    explicit DynamicProxy(std::shared_ptr<Link> link) : m_Link(std::move(link)) {}

    std::shared_ptr<Link> m_Link;
};

/// The service's end of its proxies: a member of the service, which keeps the availability here. Thread-safe.
class ProxyMaster {
public:
    /// Calls and subscriptions reach the service on its agent; without one, on the thread that makes them, and then
    /// the service has to be thread-safe and quick.
    explicit ProxyMaster(core::Agent agent = {});
    ProxyMaster(const ProxyMaster&) = delete;
    ProxyMaster& operator=(const ProxyMaster&) = delete;
    ~ProxyMaster();

    /// A proxy to the service that owns this master.
    DynamicProxy proxyTo(const std::shared_ptr<IService>& service);

    /// Every observer is told of a change, on its own agent; a repeated value tells nobody.
    void setAvailable(bool available);

private:
    std::shared_ptr<DynamicProxy::Link> m_Link;
};

}  // namespace qo::comm
