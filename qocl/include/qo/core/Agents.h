#pragma once

#include <qo/core/Agent.h>

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace qo::core {

/// The named agents of one deployment. They are created on demand and started together. A start gate holds their jobs
/// back, so that no component runs before all are wired.
///
///     Agents agents;
///     const Agent routing = agents.getOrCreate("Routing");
///     agents.start();          // jobs are accepted
///     agents.openStartGate();  // and run
///     agents.stop();           // waits for the queued jobs
///
/// Can't be started again after stop(). Start and stop agents and watchdog from one thread; the rest is thread-safe.
class Agents {
public:
    class Recorder;
    class Watchdog;

    Agents();
    Agents(const Agents&) = delete;
    Agents& operator=(const Agents&) = delete;
    ~Agents();  // stops what still runs

    /// The time-out and the thread count apply only to a new agent. That is started at once if the others are, and
    /// passes the gate if it is open.
    Agent getOrCreate(const std::string& name, std::chrono::milliseconds watchdogTimeout = {},
                      std::uint16_t threadCount = 1);

    /// False if an agent got no thread. The others are started all the same.
    bool start();
    void openStartGate();

    /// Refuses new jobs and waits until the queued ones have run. Discards them instead if the gate never opened.
    void stop();

    /// Every `cycle`, logs the jobs that have been running for their agent's watchdog time-out or longer. Also prints
    /// the statistics every `statisticsCycle`, rounded up to whole cycles; 0 turns that off.
    void startWatchdog(std::chrono::milliseconds cycle, std::chrono::milliseconds statisticsCycle = {});
    void stopWatchdog();

    /// Logs the counts and times of each agent, then calls base::memory::logAllocStatistic().
    void printStatistics() const;

    /// These return false for an unknown agent. A job that takes longer than the log threshold is logged at its end.
    bool setWatchdogTimeout(const std::string& name, std::chrono::milliseconds timeout);
    bool setLogThreshold(const std::string& name, std::chrono::milliseconds threshold);

private:
    enum class State { Created, Started, Open, Stopped };
    using Provider = std::shared_ptr<exec::AgentProvider>;

    Provider find(const std::string& name) const;
    std::vector<Provider> all() const;         // in the order of their names
    std::vector<Provider> copyAgents() const;  // the same; call with the mutex held

    /// Enters the state and lists the agents that exist by then. False if it was reached before.
    bool advance(State next, std::vector<Provider>& agents);
    void reportFailedStart(const exec::AgentProvider& agent) const;

    /// Logs the jobs still running every 250 ms, for 10 s at most. Ends none.
    void watchEnd(const std::vector<Provider>& agents) const;
    void reportRunningJobs(const std::vector<Provider>& agents, int pass) const;

    mutable std::mutex m_Mutex;  // guards what follows; never held while jobs end or an agent is waited for
    State m_State = State::Created;
    std::map<std::string, Provider> m_Agents;

    std::unique_ptr<Watchdog> m_Watchdog;  // used only by the thread that starts and stops
};

}  // namespace qo::core
