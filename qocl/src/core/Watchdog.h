#pragma once

#include <qo/base/log/Context.h>
#include <qo/core/Agents.h>

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

namespace qo::core {

/// A thread that looks at all agents once a cycle: it reports each job that has reached its agent's time-out, and
/// prints the statistics when their own cycle is over. The destructor ends it without waiting for the cycle.
class Agents::Watchdog {
public:
    /// Throws std::system_error when there is no thread to be had. The agents outlive their watchdog.
    Watchdog(const Agents& agents, std::chrono::milliseconds cycle, std::chrono::milliseconds statisticsCycle);
    ~Watchdog();

private:
    void watch();
    void reportOverdueJobs() const;

    const base::log::ContextStandard m_Log{typeid(Watchdog)};
    const Agents& m_Agents;
    const std::chrono::milliseconds m_Cycle;
    const std::chrono::milliseconds m_StatisticsCycle;  // 0: none

    std::mutex m_Mutex;  // guards m_Stop
    std::condition_variable m_Wake;
    bool m_Stop = false;
    std::thread m_Thread;
};

}  // namespace qo::core
