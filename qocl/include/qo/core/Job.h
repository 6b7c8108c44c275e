#pragma once

#include <cstddef>
#include <memory>
#include <new>
#include <type_traits>
#include <typeinfo>
#include <utility>

namespace qo::core {

/// Work for an agent, handed over with Agent::post.
///
/// An agent calls exactly one of run() and discard() for each job that it accepted, and doesn't touch the job
/// afterwards: free the job or post it again in both. discard() is called if the agent ends before the job can run.
/// Don't throw from either.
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
    ~Job() = default;  // run() and discard() free the job

private:
    friend class JobQueue;
    Job* m_Next = nullptr;  // in the queue that holds the job
};

struct JobDiscarder {
    void operator()(Job* job) const noexcept { job->discard(); }
};

/// Owns a job that hasn't run yet. The destructor discards the job.
using JobHandle = std::unique_ptr<Job, JobDiscarder>;

/// For a job that got no memory: insists on it, because nobody would make up for a notification that isn't sent.
void* insistOnJob(std::size_t size);

/// A job that calls a callable without parameters. discard() destroys the callable without calling it.
template <class Callable>
class CallableJob final : public Job {
public:
    explicit CallableJob(Callable callable) : m_Callable(std::move(callable)) {}

    static void* operator new(std::size_t size) {
        try {
            return ::operator new(size);
        } catch (const std::bad_alloc&) {
            return insistOnJob(size);
        }
    }
    static void operator delete(void* block) { ::operator delete(block); }
    static void* operator new(std::size_t size, std::align_val_t alignment) { return ::operator new(size, alignment); }
    static void operator delete(void* block, std::align_val_t alignment) { ::operator delete(block, alignment); }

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
