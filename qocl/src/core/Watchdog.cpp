#include "Watchdog.h"

#include "Recorder.h"
#include "exec/AgentProvider.h"

#include <qo/base/log/Context.h>

namespace qo::core {

Agents::Watchdog::Watchdog(const Agents& agents, std::chrono::milliseconds cycle,
                           std::chrono::milliseconds statisticsCycle)
    : m_Agents(agents),
      m_Cycle(cycle),
      m_StatisticsCycle(statisticsCycle) {
    m_Thread.start(
        [this] {
            watchOneCycle();
            return true;
        },
        [this] { wake(); });
}

void Agents::Watchdog::watchOneCycle() {
    reportOverdueJobs();
    if (m_StatisticsCycle.count() != 0) {
        if (m_SinceStatistics >= m_StatisticsCycle) {
            m_Agents.printStatistics();
            m_SinceStatistics = {};
        }
        m_SinceStatistics += m_Cycle;
    }
    std::unique_lock lock(m_Mutex);
    m_Wake.wait_for(lock, m_Cycle, [this] { return m_Stop; });
}

void Agents::Watchdog::wake() {
    const std::lock_guard lock(m_Mutex);
    m_Stop = true;
    m_Wake.notify_one();
}

void Agents::Watchdog::reportOverdueJobs() const {
    for (const auto& agent : m_Agents.all()) {
        const std::chrono::milliseconds timeout = agent->recorder().watchdogTimeout();
        for (const Recorder::RunningJob& job : agent->recorder().runningJobs()) {
            if (job.elapsed >= timeout) {
                base::log::contextOf<Agents::Watchdog>().warn(
                    "time:%lu(%lu) agent:%s proc:%s",
                    static_cast<unsigned long>(std::chrono::round<std::chrono::milliseconds>(job.elapsed).count()),
                    static_cast<unsigned long>(timeout.count()), job.thread.c_str(), job.procedure.c_str());
            }
        }
    }
}

}  // namespace qo::core
