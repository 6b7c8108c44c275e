#include "AgentProvider.h"

#include <new>
#include <utility>

namespace qo::core::exec {

namespace {
thread_local const AgentProvider* currentAgent = nullptr;
}

const AgentProvider* AgentProvider::current() {
    return currentAgent;
}

AgentProvider::AgentProvider(const std::string& name, std::size_t threadCount)
    : m_Name(name),
      m_ThreadCount(threadCount),
      m_Recorder(name, threadCount),
      m_Threads(threadCount) {}

bool AgentProvider::post(JobHandle&& job) {
    bool wake = false;
    {
        const std::lock_guard lock(m_Mutex);
        const bool accepted = m_State == State::Held || m_State == State::Running;
        m_Recorder.jobPosted(accepted);
        if (!accepted) {
            return false;
        }
        m_Queue.push(std::move(job));
        // When more jobs are queued than threads wait, each of these has been woken already.
        wake = m_State == State::Running && m_Queue.size() <= m_Waiting;
    }
    if (wake) {
        m_Wake.notify_one();
    }
    return true;
}

bool AgentProvider::start() {
    {
        const std::lock_guard lock(m_Mutex);
        if (m_State != State::Created) {
            return false;
        }
        m_State = State::Held;
        m_Inside = m_ThreadCount;
    }
    for (std::size_t index = 0; index < m_ThreadCount; ++index) {
        if (!startThread(index)) {
            stop();
            for (; index < m_ThreadCount; ++index) {
                leave();  // for the threads that are missing
            }
            return false;
        }
    }
    return true;
}

bool AgentProvider::startThread(std::size_t index) {
    try {
        return m_Threads[index].create([self = shared_from_this(), index] { self->work(index); },
                                       thread::ThreadPool::threadName(m_Name, index, m_ThreadCount));
    } catch (const std::bad_alloc&) {
        return false;
    }
}

void AgentProvider::openStartGate() {
    const std::lock_guard lock(m_Mutex);
    if (m_State == State::Held) {
        m_State = State::Running;
        m_Wake.notify_all();
    }
}

void AgentProvider::stop() {
    const std::lock_guard lock(m_Mutex);
    if (m_State == State::Running) {
        m_State = State::Draining;
    } else if (m_State != State::Draining) {
        m_State = State::Ended;
    }
    m_Wake.notify_all();
}

bool AgentProvider::waitForEnd(std::chrono::steady_clock::time_point deadline) {
    const std::size_t own = current() == this ? 1 : 0;
    std::unique_lock lock(m_Mutex);
    return m_Wake.wait_until(lock, deadline, [this, own] { return m_Inside <= own; });
}

void AgentProvider::join() {
    m_Threads.joinAll();
}

void AgentProvider::reset() {
    if (current() == this) {
        return;
    }
    std::unique_lock lock(m_Mutex);
    m_Wake.wait(lock, [this] { return m_Inside == 0; });  // a thread whose job stopped its own agent wasn't joined
    m_State = State::Created;
}

void AgentProvider::work(std::size_t thread) {
    currentAgent = this;
    m_Recorder.threadStarted(thread);
    for (JobQueue jobs = nextJobs(); !jobs.empty(); jobs = nextJobs()) {
        // The end of one job is the start of the next: a look at the clock costs as much as a short job.
        auto now = Agents::Recorder::Clock::now();
        while (Job* job = jobs.pop().release()) {
            m_Recorder.jobStarted(thread, job->procedure(), now);
            job->run();
            now = m_Recorder.jobFinished(thread);
        }
    }
    leave();
}

JobQueue AgentProvider::nextJobs() {
    std::unique_lock lock(m_Mutex);
    while (m_State == State::Held || (m_State == State::Running && m_Queue.empty())) {
        ++m_Waiting;
        m_Wake.wait(lock);
        --m_Waiting;
    }
    if (m_State == State::Ended) {
        return {};
    }
    // A thread of a pool leaves the rest to the others.
    return m_ThreadCount == 1 ? std::move(m_Queue) : m_Queue.takeFirst();
}

void AgentProvider::leave() {
    JobQueue abandoned;  // discarded after the lock, because a job may post or drop an agent when it ends
    const std::lock_guard lock(m_Mutex);
    if (--m_Inside == 0) {
        abandoned = std::move(m_Queue);
    }
    m_Wake.notify_all();
}

}  // namespace qo::core::exec
