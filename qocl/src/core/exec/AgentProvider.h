#pragma once

#include "../JobQueue.h"
#include "../Recorder.h"

#include <chrono>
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
/// The registry leads it through its one life: start (jobs are accepted and held), openStartGate (they run), stop (no
/// more are accepted), join. The threads own it together with the handles, so a job may drop the last handle to the
/// agent it runs on.
class AgentProvider : public std::enable_shared_from_this<AgentProvider> {
public:
    AgentProvider(const std::string& name, std::size_t threadCount);

    const std::string& name() const { return m_Name; }
    Agents::Recorder& recorder() { return m_Recorder; }

    /// From any thread. A refused job stays with the caller.
    bool post(JobHandle&& job);

    /// False when the agent was started or stopped before, or when a thread can't be created; the agent is then
    /// stopped.
    bool start();
    void openStartGate();

    /// Returns at once. What the agent has accepted still runs, unless the gate never opened: then it is discarded.
    void stop();

    /// Wait for the threads to end; the first gives up at the deadline and returns false. A job may end its own agent:
    /// the thread that runs it isn't waited for, and ends after the job.
    bool waitForEnd(std::chrono::steady_clock::time_point deadline);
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

    void work(std::size_t thread);
    JobQueue nextJobs();
    void leave();

    const std::string m_Name;
    const std::size_t m_ThreadCount;
    Agents::Recorder m_Recorder;
    std::vector<std::thread> m_Threads;  // used by start and join only, which the registry calls one after the other

    std::mutex m_Mutex;              // guards what follows
    std::condition_variable m_Wake;  // a job to run, a new state, or the last thread has left
    State m_State = State::Created;
    JobQueue m_Queue;
    std::size_t m_Waiting = 0;  // threads that wait for a job
    std::size_t m_Inside = 0;   // threads that haven't left
};

}  // namespace qo::core::exec
