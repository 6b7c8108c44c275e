#pragma once

#include <qo/core/Job.h>

#include <cstddef>
#include <utility>

namespace qo::core {

/// Jobs in the order of their posting, chained through the jobs themselves, so that queueing allocates nothing.
/// The destructor discards the remaining jobs. Not thread-safe.
class JobQueue {
public:
    JobQueue() = default;
    JobQueue(JobQueue&& other) noexcept
        : m_First(std::exchange(other.m_First, nullptr)),
          m_Last(other.m_Last),
          m_Size(std::exchange(other.m_Size, 0)) {}
    JobQueue& operator=(JobQueue&& other) noexcept {
        JobQueue taken(std::move(other));
        std::swap(m_First, taken.m_First);
        std::swap(m_Last, taken.m_Last);
        std::swap(m_Size, taken.m_Size);
        return *this;
    }
    ~JobQueue() {
        while (pop()) {
        }
    }

    bool empty() const noexcept { return m_First == nullptr; }
    std::size_t size() const noexcept { return m_Size; }

    void push(JobHandle&& handle) noexcept {
        Job* job = handle.release();
        (m_First ? m_Last->m_Next : m_First) = job;
        m_Last = job;
        ++m_Size;
    }

    /// The oldest job; empty when there is none.
    JobHandle pop() noexcept {
        Job* job = m_First;
        if (job) {
            m_First = std::exchange(job->m_Next, nullptr);
            --m_Size;
            __builtin_prefetch(m_First);  // another core wrote it: load it while this job runs
        }
        return JobHandle(job);
    }

    /// The oldest job as a queue of its own.
    JobQueue takeFirst() noexcept {
        JobQueue first;
        if (!empty()) {
            first.push(pop());
        }
        return first;
    }

private:
    Job* m_First = nullptr;
    Job* m_Last = nullptr;  // meaningless while m_First is null
    std::size_t m_Size = 0;
};

}  // namespace qo::core
