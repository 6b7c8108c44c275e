#pragma once

#include <qo/comm/DynamicProxy.h>

#include <atomic>
#include <mutex>
#include <vector>

namespace qo::comm {

/// What a service's master and all its proxies share.
struct DynamicProxy::Link {
    struct Observer {
        std::weak_ptr<IAvailabilityObserver> target;
        core::Agent agent;
    };

    explicit Link(core::Agent providerAgent) : agent(std::move(providerAgent)) {}

    /// Has the service do something: on its agent, or at once when it has none. False when the agent refuses the job,
    /// which then stays with the caller.
    bool post(core::JobHandle&& job) const {
        if (agent) {
            return agent.post(std::move(job));
        }
        job.release()->run();
        return true;
    }

    const core::Agent agent;  // the service's

    std::weak_ptr<IService> service;     // set before the first proxy exists, constant afterwards
    std::atomic<bool> available{false};  // written under the mutex, read without

    std::mutex mutex;  // guards observers, and orders their notifications
    std::vector<Observer> observers;
};

}  // namespace qo::comm
