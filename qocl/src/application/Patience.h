#pragma once

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

namespace qo::app {

/// One deadline for several waits. Calls `report` once a second, with the seconds so far. For one thread.
class Patience {
public:
    using Clock = std::chrono::steady_clock;

    explicit Patience(std::chrono::milliseconds timeout) : m_Deadline(m_Begin + timeout) {}

    double seconds() const { return std::chrono::duration<double>(Clock::now() - m_Begin).count(); }

    /// False when the time is over and the condition isn't met. `report` runs with the lock held.
    template <class Condition, class Report>
    bool wait(std::unique_lock<std::mutex>& lock, std::condition_variable& changed, Condition condition,
              Report report) {
        while (!changed.wait_until(lock, std::min(m_Deadline, m_NextReport), condition)) {
            if (!goOn(report)) {
                return false;
            }
        }
        return true;
    }

    /// Sleeps a millisecond, for a condition that has to be polled. False when the time is over.
    template <class Report>
    bool pause(Report report) {
        std::this_thread::sleep_until(std::min(m_Deadline, Clock::now() + std::chrono::milliseconds(1)));
        return goOn(report);
    }

private:
    template <class Report>
    bool goOn(Report report) {
        const auto now = Clock::now();
        if (now >= m_NextReport) {
            report(seconds());
            m_NextReport = now + std::chrono::seconds(1);
        }
        return now < m_Deadline;
    }

    const Clock::time_point m_Begin = Clock::now();
    const Clock::time_point m_Deadline;
    Clock::time_point m_NextReport = m_Begin + std::chrono::seconds(1);
};

}  // namespace qo::app
