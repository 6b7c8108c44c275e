#pragma once

#include <qo/core/Agents.h>

#include <sys/types.h>

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <string>
#include <typeinfo>
#include <vector>

namespace qo::core {

/// Records the work of one agent: the job that each of its threads runs now, and the counts and times of all jobs so
/// far. Settings and queries are thread-safe.
class Agents::Recorder {
public:
    using Clock = std::chrono::steady_clock;

    struct RunningJob {
        std::string thread;
        std::string procedure;
        std::chrono::nanoseconds elapsed;
    };

    struct Statistics {
        pid_t threadId;  // of the first thread
        std::uint64_t scheduled;
        std::uint64_t waiting;
        std::uint64_t done;
        std::chrono::duration<double> total;
        std::chrono::duration<double> longest;
    };

    Recorder(const std::string& agent, std::size_t threadCount);

    void setWatchdogTimeout(std::chrono::milliseconds timeout) { m_WatchdogTimeout = timeout; }
    std::chrono::milliseconds watchdogTimeout() const { return m_WatchdogTimeout; }

    /// A job that took longer is logged at its end.
    void setLogThreshold(std::chrono::milliseconds threshold) { m_LogThreshold = threshold; }

    std::vector<RunningJob> runningJobs() const;
    Statistics statistics() const;

    /// Call with the agent's queue locked.
    void jobPosted(bool accepted);

    /// Call from the thread of that index, counted from 0.
    void threadStarted(std::size_t thread);
    void jobStarted(std::size_t thread, const std::type_info& procedure, Clock::time_point start);
    Clock::time_point jobFinished(std::size_t thread);  // returns the present time

private:
    // Only its own thread writes to a slot.
    struct Slot {
        std::string name;
        std::atomic<pid_t> id{0};
        std::atomic<const std::type_info*> procedure{nullptr};
        std::atomic<Clock::time_point> start{Clock::time_point()};  // of the running job; the epoch while there is none
        std::atomic<std::uint64_t> started{0};
        std::atomic<std::uint64_t> done{0};
        std::atomic<std::chrono::nanoseconds> total{std::chrono::nanoseconds()};
        std::atomic<std::chrono::nanoseconds> longest{std::chrono::nanoseconds()};
    };

    std::atomic<std::chrono::milliseconds> m_WatchdogTimeout{std::chrono::milliseconds()};
    std::atomic<std::chrono::milliseconds> m_LogThreshold{std::chrono::milliseconds(65535)};
    std::atomic<std::uint64_t> m_Accepted{0};
    std::atomic<std::uint64_t> m_Refused{0};
    std::vector<Slot> m_Slots;
};

}  // namespace qo::core
