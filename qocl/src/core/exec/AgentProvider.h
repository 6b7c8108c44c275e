#pragma once

#include "../JobQueue.h"

#include <condition_variable>
#include <cstddef>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace qo::core::exec {

/// What stands behind the handles of one agent: its queue and the threads that run it.
///
/// The registry takes it through its one life: start (jobs are accepted and held), openStartGate (they run), stop (no
/// more are accepted), join. Its threads own it together with the handles, so a job may drop the last handle to the
/// agent it runs on.
class AgentProvider : public std::enable_shared_from_this<AgentProvider> {
public:
    explicit AgentProvider(std::size_t threadCount) : m_ThreadCount(threadCount) {}

    /// From any thread. A refused job stays with the caller.
    bool post(JobHandle&& job);

    /// False when the agent has been started or stopped before, or when a thread can't be created; the agent is then
    /// stopped. Called, like join, by one thread at a time.
    bool start(const std::string& name);
    void openStartGate();

    /// Returns at once. What the agent has accepted still runs, unless the gate never opened: then it is discarded.
    void stop();

    /// Waits for the threads to end. A thread that joins its own agent isn't waited for; it ends after its job.
    void join();

    /// The agent whose thread is calling; null on any other thread.
    static const AgentProvider* current();

private:
    enum class State {
        Created,
        Held,      // accepts jobs, runs none
        Running,   // accepts and runs
        Draining,  // runs what it has accepted
        Ended      // does neither
    };

    void work();
    JobQueue nextJobs();
    void leave();

    const std::size_t m_ThreadCount;
    std::vector<std::thread> m_Threads;  // used by start and join only

    std::mutex m_Mutex;  // guards what follows
    std::condition_variable m_Wake;
    State m_State = State::Created;
    JobQueue m_Queue;
    std::size_t m_Waiting = 0;  // threads that wait for m_Wake
    std::size_t m_Inside = 0;   // threads that haven't left yet
};

}  // namespace qo::core::exec
