#include "Recorder.h"
#include "Watchdog.h"
#include "exec/AgentProvider.h"

#include <qo/core/Agents.h>

#include <algorithm>
#include <system_error>

namespace qo::core {

using std::chrono::milliseconds;

Agents::Agents() = default;

Agents::~Agents() {
    stop();
    stopWatchdog();
}

Agent Agents::getOrCreate(const std::string& name, milliseconds watchdogTimeout, std::uint16_t threadCount) {
    const std::lock_guard<std::mutex> lock(m_Mutex);
    Provider& agent = m_Agents[name];
    if (!agent) {
        agent = std::make_shared<exec::AgentProvider>(name, std::max<std::size_t>(threadCount, 1));
        agent->recorder().setWatchdogTimeout(watchdogTimeout);
        if (m_State == State::Started || m_State == State::Open) {
            startAgent(*agent);
        }
        if (m_State == State::Open) {
            agent->openStartGate();
        }
    }
    return Agent(agent);
}

bool Agents::start() {
    const std::lock_guard<std::mutex> lock(m_Mutex);
    if (m_State != State::Created) {
        return false;
    }
    m_State = State::Started;
    bool allStarted = true;
    for (const auto& [name, agent] : m_Agents) {
        allStarted &= startAgent(*agent);
    }
    return allStarted;
}

bool Agents::startAgent(exec::AgentProvider& agent) const {
    const bool started = agent.start();
    if (!started) {
        m_Log.error("no thread for agent '%s'", agent.name().c_str());
    }
    return started;
}

void Agents::openStartGate() {
    const std::lock_guard<std::mutex> lock(m_Mutex);
    if (m_State != State::Started) {
        return;
    }
    m_State = State::Open;
    for (const auto& [name, agent] : m_Agents) {
        agent->openStartGate();
    }
}

void Agents::stop() {
    {
        const std::lock_guard<std::mutex> lock(m_Mutex);
        if (m_State == State::Stopped) {
            return;
        }
        m_State = State::Stopped;
    }
    const std::vector<Provider> agents = all();
    for (const Provider& agent : agents) {
        agent->stop();
    }
    watchEnd(agents);
    for (const Provider& agent : agents) {
        agent->join();
    }
    m_Log.debug("stop() done");
}

/// Tells what the agents are still at, for as long as somebody may want to read it. Forces nothing.
void Agents::watchEnd(const std::vector<Provider>& agents) const {
    constexpr int lastPass = 40;
    constexpr milliseconds pause{250};
    for (int pass = 1; pass <= lastPass; ++pass) {
        reportRunningJobs(agents, pass);
        const auto nextPass = std::chrono::steady_clock::now() + pause;
        if (std::all_of(agents.begin(), agents.end(),
                        [&](const Provider& agent) { return agent->waitForEnd(nextPass); })) {
            m_Log.debug("checkReady done: OK after %d loops", pass);
            return;
        }
    }
    m_Log.error("checkReady#%d: some active jobs left though timeout reached", lastPass);
}

void Agents::reportRunningJobs(const std::vector<Provider>& agents, int pass) const {
    for (const Provider& agent : agents) {
        const std::vector<Recorder::RunningJob> jobs = agent->recorder().runningJobs();
        if (!jobs.empty()) {
            m_Log.warn("checkReady#%d: Active job found: agent:%s proc:%s", pass, agent->name().c_str(),
                       jobs.front().procedure.c_str());
        }
    }
}

void Agents::startWatchdog(milliseconds cycle, milliseconds statisticsCycle) {
    if (m_Watchdog) {
        return;
    }
    m_Log.debug("Start watchdog with cycleTime=%u", static_cast<unsigned>(cycle.count()));
    try {
        m_Watchdog = std::make_unique<Watchdog>(*this, cycle, statisticsCycle);
    } catch (const std::system_error& error) {
        m_Log.error("no thread for the watchdog: %s", error.what());
    }
}

void Agents::stopWatchdog() {
    if (m_Watchdog) {
        m_Watchdog.reset();
        m_Log.debug("Watchdog stopped");
    }
}

void Agents::printStatistics() const {
    const std::vector<Provider> agents = all();
    base::log::DebugStream(&m_Log) << "Agent count: " << agents.size();
    std::size_t number = 0;
    for (const Provider& agent : agents) {
        const Recorder::Statistics statistics = agent->recorder().statistics();
        base::log::DebugStream line(&m_Log);
        line << ++number << "/" << agents.size() << " agent:" << agent->name() << " id:" << statistics.threadId
             << " scheduled:" << statistics.scheduled << " waiting:" << statistics.waiting
             << " done:" << statistics.done << " time:" << statistics.total.count() << "s"
             << " max:" << statistics.longest.count() << "s";
        if (statistics.done != 0) {
            line << " average:" << statistics.total.count() / statistics.done << "s";
        }
    }
}

bool Agents::setWatchdogTimeout(const std::string& name, milliseconds timeout) {
    const Provider agent = find(name);
    if (!agent) {
        m_Log.warn("can't set watchdog for unknown agent '%s'", name.c_str());
        return false;
    }
    agent->recorder().setWatchdogTimeout(timeout);
    m_Log.debug("set timeout:=%u for agent '%s'", static_cast<unsigned>(timeout.count()), name.c_str());
    return true;
}

bool Agents::setLogThreshold(const std::string& name, milliseconds threshold) {
    const Provider agent = find(name);
    if (!agent) {
        m_Log.warn("can't set log threshold time for unknown agent '%s'", name.c_str());
        return false;
    }
    agent->recorder().setLogThreshold(threshold);
    m_Log.debug("set LogThresholdTime:=%u for agent '%s'", static_cast<unsigned>(threshold.count()), name.c_str());
    return true;
}

Agents::Provider Agents::find(const std::string& name) const {
    const std::lock_guard<std::mutex> lock(m_Mutex);
    const auto found = m_Agents.find(name);
    return found == m_Agents.end() ? nullptr : found->second;
}

std::vector<Agents::Provider> Agents::all() const {
    const std::lock_guard<std::mutex> lock(m_Mutex);
    std::vector<Provider> agents;
    for (const auto& [name, agent] : m_Agents) {
        agents.push_back(agent);
    }
    return agents;
}

}  // namespace qo::core
