#pragma once

#include <qo/base/log/Context.h>
#include <qo/core/Agent.h>

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace qo::core {

/// The named agents of one deployment: made when first asked for, started together, released together at the start
/// gate, so that no component runs before all are wired, and stopped together.
///
///     Agents agents;
///     const Agent routing = agents.getOrCreate("Routing");
///     agents.start();          // jobs are accepted
///     agents.openStartGate();  // and run
///     agents.stop();           // what was accepted has run
///
/// A registry lives once: what is asked for after stop() never runs. One thread, the owner's, starts and stops agents
/// and watchdog; any thread may make the other calls.
class Agents {
public:
    class Recorder;
    class Watchdog;

    Agents();
    Agents(const Agents&) = delete;
    Agents& operator=(const Agents&) = delete;
    ~Agents();  // stops what still runs

    /// The agent of this name. A new one gets the time-out and the threads, and catches up with the others: it is
    /// started if they are, and released if they are.
    Agent getOrCreate(const std::string& name, std::chrono::milliseconds watchdogTimeout = {},
                      std::uint16_t threadCount = 1);

    /// False when an agent couldn't be started; the others are.
    bool start();
    void openStartGate();

    /// Waits until all that the agents have accepted has run; agents that were never released discard it instead.
    void stop();

    /// Every `cycle`, jobs that have been running for their agent's watchdog time-out or longer are logged. The
    /// statistics are printed in the first cycle in which `statisticsCycle` is over; never when it is 0.
    void startWatchdog(std::chrono::milliseconds cycle, std::chrono::milliseconds statisticsCycle = {});
    void stopWatchdog();
    void printStatistics() const;

    /// These return false for an unknown agent. A job that takes longer than the log threshold is logged at its end.
    bool setWatchdogTimeout(const std::string& name, std::chrono::milliseconds timeout);
    bool setLogThreshold(const std::string& name, std::chrono::milliseconds threshold);

private:
    enum class State { Created, Started, Open, Stopped };
    using Provider = std::shared_ptr<exec::AgentProvider>;

    Provider find(const std::string& name) const;
    std::vector<Provider> all() const;         // in the order of their names
    std::vector<Provider> copyAgents() const;  // the same, under the lock

    /// Gives the agents that have to follow; those that are made later look at the state themselves. False when the
    /// registry has been there.
    bool advance(State next, std::vector<Provider>& agents);
    void reportFailedStart(const exec::AgentProvider& agent) const;
    void watchEnd(const std::vector<Provider>& agents) const;
    void reportRunningJobs(const std::vector<Provider>& agents, int pass) const;

    const base::log::ContextStandard m_Log{typeid(Agents)};

    mutable std::mutex m_Mutex;  // guards what follows; never held while jobs end or an agent is waited for
    State m_State = State::Created;
    std::map<std::string, Provider> m_Agents;

    std::unique_ptr<Watchdog> m_Watchdog;  // the owner's thread alone
};

}  // namespace qo::core
