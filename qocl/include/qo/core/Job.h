#pragma once

#include <memory>
#include <type_traits>
#include <typeinfo>
#include <utility>

namespace qo::core {

/// Work for an agent, handed over with Agent::post.
///
/// An agent calls exactly one of run() and discard() for each job that it accepted, and doesn't touch the job
/// afterwards: both have to free it or pass it on. discard() is for jobs that can't run any more. A job must not throw.
class Job {
public:
    Job(const Job&) = delete;
    Job& operator=(const Job&) = delete;

    virtual void run() noexcept = 0;
    virtual void discard() noexcept = 0;

    /// The type by which logs, the watchdog and the statistics name this work.
    virtual const std::type_info& procedure() const noexcept { return typeid(*this); }

protected:
    Job() = default;
    ~Job() = default;  // a job ends by run or discard, never by delete through this class

private:
    friend class JobQueue;
    Job* m_Next = nullptr;  // the queue that holds the job
};

struct JobDiscarder {
    void operator()(Job* job) const noexcept { job->discard(); }
};

/// Owns a job that no agent has accepted yet, or that an agent's queue holds. Letting it go discards the job.
using JobHandle = std::unique_ptr<Job, JobDiscarder>;

/// A job made of any callable without parameters. Discarding it destroys the callable unrun, and with it whatever the
/// callable owns.
template <class Callable>
class CallableJob final : public Job {
public:
    explicit CallableJob(Callable callable) : m_Callable(std::move(callable)) {}

    void run() noexcept override {
        const std::unique_ptr<CallableJob> self(this);
        m_Callable();
    }
    void discard() noexcept override { delete this; }
    const std::type_info& procedure() const noexcept override { return typeid(Callable); }

private:
    Callable m_Callable;
};

template <class Callable>
JobHandle makeJob(Callable&& callable) {
    return JobHandle(new CallableJob<std::decay_t<Callable>>(std::forward<Callable>(callable)));
}

}  // namespace qo::core
