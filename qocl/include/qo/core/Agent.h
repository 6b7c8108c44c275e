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
/// Post all work of a component to its agent. Get agents from Agents; a default-constructed handle is empty and refuses
/// every job. Copies are cheap. Thread-safe.
///
///     agent.post([this] { refresh(); });
class Agent {
public:
    Agent() = default;
    explicit Agent(std::shared_ptr<exec::AgentProvider> provider) : m_Provider(std::move(provider)) {}

    /// False for an empty handle.
    bool isAvailable() const { return m_Provider != nullptr; }
    explicit operator bool() const { return isAvailable(); }

    /// Queues the job and takes ownership of it. False if the agent is empty, not started or stopped; `job` keeps it
    /// then.
    bool post(JobHandle&& job) const;

    /// The same for a callable. A refused one is destroyed without being called.
    template <class Callable, class = std::enable_if_t<std::is_invocable_v<std::decay_t<Callable>&>>>
    bool post(Callable&& callable) const {
        return post(makeJob(std::forward<Callable>(callable)));
    }

    /// True on a thread of any agent. Don't stop a deployment there: that would deadlock.
    static bool isAgentThread();

    const std::shared_ptr<exec::AgentProvider>& provider() const { return m_Provider; }

private:
    std::shared_ptr<exec::AgentProvider> m_Provider;
};

}  // namespace qo::core
