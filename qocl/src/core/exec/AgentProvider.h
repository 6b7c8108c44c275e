#pragma once

#include "../JobQueue.h"
#include "../Recorder.h"

#include <qo/core/Thread.h>

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <memory>
#include <mutex>
#include <string>

namespace qo::core::exec {

/// The queue and the threads of one agent.
///
/// Agents calls these once each, in this order: start (jobs are accepted and held), openStartGate (they run), stop (no
/// more are accepted), join. After reset it may begin again. The threads share its ownership with the handles, so a job
/// may drop the last handle to its own agent.
class AgentProvider : public std::enable_shared_from_this<AgentProvider> {
public:
    AgentProvider(const std::string& name, std::size_t threadCount);

    const std::string& name() const { return m_Name; }
    Agents::Recorder& recorder() { return m_Recorder; }

    /// Thread-safe. A refused job stays with the caller.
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

    /// After join, makes the agent ready for a new start. Does nothing on the agent's own thread, which hasn't ended.
    void reset();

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

    bool startThread(std::size_t index);
    void work(std::size_t thread);
    JobQueue nextJobs();
    void leave();

    const std::string m_Name;
    const std::size_t m_ThreadCount;
    Agents::Recorder m_Recorder;
    thread::ThreadPool m_Threads;  // used by start and join only, which the registry calls one after the other

    std::mutex m_Mutex;              // guards what follows
    std::condition_variable m_Wake;  // a job to run, a new state, or the last thread has left
    State m_State = State::Created;
    JobQueue m_Queue;
    std::size_t m_Waiting = 0;  // threads that wait for a job
    std::size_t m_Inside = 0;   // threads that haven't left
};

}  // namespace qo::core::exec
