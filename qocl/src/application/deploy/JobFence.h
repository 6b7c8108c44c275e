#pragma once

#include <atomic>
#include <mutex>
#include <shared_mutex>

namespace qo::app::deploy {

/// Keeps jobs away from a deployment that has ended. A deployment joins its own agents, but an external agent may run
/// a job at any later time. So each job that points to the deployment shares ownership of the fence, and does its work
/// inside run(). Thread-safe.
class JobFence {
public:
    /// Calls `work`, unless the fence is closed.
    template <class Work>
    void run(Work&& work) {
        const std::shared_lock lock(m_Mutex);
        if (!m_IsClosed) {
            work();
        }
    }

    /// Lets no more work begin, and waits for the work that has begun. Don't call it from inside run().
    void close() {
        m_IsClosed = true;
        const std::lock_guard lock(m_Mutex);
    }

private:
    std::shared_mutex m_Mutex;  // held shared while work runs
    std::atomic<bool> m_IsClosed{false};
};

}  // namespace qo::app::deploy
