#pragma once

#include <qo/core/Job.h>

#include <memory>
#include <type_traits>
#include <utility>

namespace qo::core {

namespace exec {
class AgentProvider;
}

/// A handle to an execution context: one thread, or a pool of threads, that runs jobs in the order of their posting.
///
/// Everything that runs on behalf of a component is posted to its agent; there is no other way to hand work from one
/// thread to another. Handles are copied freely and may be used from any thread. A default-constructed handle is empty
/// and refuses every job.
///
///     agent.post([this] { refresh(); });
class Agent {
public:
    Agent() = default;
    explicit Agent(std::shared_ptr<exec::AgentProvider> provider) : m_Provider(std::move(provider)) {}

    /// False for an empty handle.
    bool isAvailable() const { return m_Provider != nullptr; }
    explicit operator bool() const { return isAvailable(); }

    /// Takes the job over and returns true. Returns false when the agent is empty, not started or stopped; the job then
    /// stays with the caller, untouched.
    bool post(JobHandle&& job) const;

    /// The same for a callable, which is destroyed unrun when it is refused.
    template <class Callable, class = std::enable_if_t<std::is_invocable_v<std::decay_t<Callable>&>>>
    bool post(Callable&& callable) const {
        return post(makeJob(std::forward<Callable>(callable)));
    }

    /// True on a thread of any agent: there, waiting for an agent to stop would wait for itself.
    static bool isAgentThread();

    const std::shared_ptr<exec::AgentProvider>& provider() const { return m_Provider; }

private:
    std::shared_ptr<exec::AgentProvider> m_Provider;
};

}  // namespace qo::core
