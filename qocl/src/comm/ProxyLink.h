#pragma once

#include <qo/comm/DynamicProxy.h>
#include <qo/core/Agent.h>

#include <atomic>
#include <mutex>
#include <vector>

namespace qo::comm {

/// The state that a ProxyMaster shares with its proxies.
struct DynamicProxy::Link {
    struct Observer {
        std::weak_ptr<IAvailabilityObserver> target;
        core::Agent agent;
    };

    explicit Link(core::Agent serviceAgent) : agent(std::move(serviceAgent)) {}

    /// Runs the job on the service's agent, or at once if it has none. False if the agent refuses the job, which then
    /// stays with the caller.
    bool post(core::JobHandle&& job) const {
        if (agent) {
            return agent.post(std::move(job));
        }
        job.release()->run();
        return true;
    }

    /// Removes this observer and the destroyed ones. Call with the mutex held.
    void forget(const std::weak_ptr<IAvailabilityObserver>& observer);

    const core::Agent agent;  // the service's

    std::weak_ptr<IService> service;     // set before the first proxy exists, constant afterwards
    std::atomic<bool> available{false};  // written under the mutex, read without

    std::mutex mutex;  // guards observers, and orders their notifications
    std::vector<Observer> observers;
};

}  // namespace qo::comm
