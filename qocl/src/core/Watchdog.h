#pragma once

#include <qo/base/os/BoostThread.h>
#include <qo/core/Agents.h>

#include <chrono>
#include <condition_variable>
#include <mutex>

namespace qo::core {

/// A thread that looks at all agents once a cycle: it reports each job that has reached its agent's time-out, and
/// prints the statistics when their own cycle is over. The destructor ends it without waiting for the cycle.
class Agents::Watchdog {
public:
    /// Throws std::system_error if its thread can't be created. The agents outlive their watchdog.
    Watchdog(const Agents& agents, std::chrono::milliseconds cycle, std::chrono::milliseconds statisticsCycle);

private:
    void watchOneCycle();
    void wake();
    void reportOverdueJobs() const;

    const Agents& m_Agents;
    const std::chrono::milliseconds m_Cycle;
    const std::chrono::milliseconds m_StatisticsCycle;  // 0: none
    std::chrono::milliseconds m_SinceStatistics{0};     // used only by the thread

    std::mutex m_Mutex;  // guards m_Stop
    std::condition_variable m_Wake;
    bool m_Stop = false;
    base::os::BoostThread m_Thread{"watchdog"};  // last: it uses the others
};

}  // namespace qo::core
