#pragma once

#include <qo/core/Agent.h>

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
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
/// To start again after stop(), call reset() first. Start, stop and reset the agents and the watchdog from one thread;
/// the rest is thread-safe.
class Agents {
public:
    class Recorder;
    class Watchdog;

    /// Returns the agent to use for a name, or nothing if the registry is to create it. Called without a lock held, on
    /// the thread that asks for the agent.
    using ExternalSource = std::function<std::optional<Agent>(const std::string& name)>;

    Agents();
    Agents(const Agents&) = delete;
    Agents& operator=(const Agents&) = delete;
    ~Agents();  // stops what still runs

    /// The time-out and the thread count apply only to a new agent. That is started at once if the others are, and
    /// passes the gate if it is open.
    Agent getOrCreate(const std::string& name, std::chrono::milliseconds watchdogTimeout = {},
                      std::uint16_t threadCount = 1);

    /// From now on getOrCreate() asks the source before it creates an agent. An agent from there is external: the
    /// registry doesn't keep, start, hold back, watch or stop it, and asks the source again for every request.
    void setExternalSource(ExternalSource source);

    /// True if the source has supplied an agent of that name.
    bool isExternal(const std::string& name) const;

    /// False if an agent got no thread. The others are started all the same.
    bool start();
    void openStartGate();

    /// Refuses new jobs and waits until the queued ones have run. Discards them instead if the gate never opened.
    void stop();

    /// Stops the agents if they still run, and closes the gate, so that start() works again. Handles, settings and
    /// statistics are kept. Don't call it from a job of these agents: that job's agent would stay stopped.
    void reset();

    /// Every `cycle`, logs the jobs that have been running for their agent's watchdog time-out or longer. Also prints
    /// the statistics every `statisticsCycle`, rounded up to whole cycles; 0 turns that off.
    void startWatchdog(std::chrono::milliseconds cycle, std::chrono::milliseconds statisticsCycle = {});
    void stopWatchdog();

    /// Logs the counts and times of each agent, then calls base::memory::logAllocStatistic().
    void printStatistics() const;

    /// These return false for an unknown or external agent. A job that takes longer than the log threshold is logged at
    /// its end.
    bool setWatchdogTimeout(const std::string& name, std::chrono::milliseconds timeout);
    bool setLogThreshold(const std::string& name, std::chrono::milliseconds threshold);

private:
    enum class State { Created, Started, Open, Stopped };
    using Provider = std::shared_ptr<exec::AgentProvider>;

    std::optional<Agent> askExternalSource(const std::string& name);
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
    ExternalSource m_ExternalSource;
    std::set<std::string> m_ExternalNames;

    std::unique_ptr<Watchdog> m_Watchdog;  // used only by the thread that starts and stops
};

}  // namespace qo::core
