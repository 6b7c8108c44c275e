#include "Recorder.h"
#include "Watchdog.h"
#include "exec/AgentProvider.h"

#include <qo/base/log/Context.h>
#include <qo/base/log/LogContextStream.h>
#include <qo/base/memory/AllocStatistic.h>
#include <qo/base/memory/Insist.h>
#include <qo/core/Agents.h>

#include <algorithm>
#include <system_error>

namespace qo::core {

using std::chrono::milliseconds;

namespace {

constexpr auto& agentsLog = base::log::contextOf<Agents>;

}  // namespace

Agents::Agents() = default;

Agents::~Agents() {
    stop();
    stopWatchdog();
}

Agent Agents::getOrCreate(const std::string& name, milliseconds watchdogTimeout, std::uint16_t threadCount) {
    if (const std::optional<Agent> external = askExternalSource(name)) {
        return *external;
    }
    Provider agent;
    bool started = true;
    {
        const std::lock_guard lock(m_Mutex);
        if (const auto entry = m_Agents.find(name); entry != m_Agents.end()) {
            return Agent(entry->second);
        }
        agent = std::make_shared<exec::AgentProvider>(name, std::max<std::size_t>(threadCount, 1));
        m_Agents.emplace(name, agent);
        agent->recorder().setWatchdogTimeout(watchdogTimeout);
        if (m_State == State::Started || m_State == State::Open) {
            started = agent->start();
        }
        if (m_State == State::Open) {
            agent->openStartGate();
        }
    }
    if (!started) {
        reportFailedStart(*agent);
    }
    return Agent(agent);
}

void Agents::setExternalSource(ExternalSource source) {
    const std::lock_guard lock(m_Mutex);
    m_ExternalSource.swap(source);
}

std::optional<Agent> Agents::askExternalSource(const std::string& name) {
    std::unique_lock lock(m_Mutex);
    if (!m_ExternalSource || m_Agents.count(name) != 0) {
        return std::nullopt;
    }
    const ExternalSource source = m_ExternalSource;
    lock.unlock();
    std::optional<Agent> agent = source(name);
    if (agent) {
        const std::lock_guard again(m_Mutex);
        m_ExternalNames.insert(name);
    }
    return agent;
}

bool Agents::isExternal(const std::string& name) const {
    const std::lock_guard lock(m_Mutex);
    return m_ExternalNames.count(name) != 0;
}

bool Agents::start() {
    std::vector<Provider> agents;
    bool allStarted = advance(State::Started, agents);
    for (const Provider& agent : agents) {
        if (!agent->start()) {
            reportFailedStart(*agent);
            allStarted = false;
        }
    }
    return allStarted;
}

void Agents::reportFailedStart(const exec::AgentProvider& agent) const {
    agentsLog().error("agent '%s' can't run: its thread can't be created", agent.name().c_str());
}

void Agents::openStartGate() {
    std::vector<Provider> agents;
    advance(State::Open, agents);
    for (const Provider& agent : agents) {
        agent->openStartGate();
    }
}

void Agents::stop() {
    const auto& log = agentsLog();  // made first: from the new state on, nothing may throw
    std::vector<Provider> agents;
    if (!advance(State::Stopped, agents)) {
        return;
    }
    for (const Provider& agent : agents) {
        agent->stop();
    }
    watchEnd(agents);
    for (const Provider& agent : agents) {
        agent->join();
    }
    log.debug("stop() done");
}

void Agents::reset() {
    stop();
    for (const Provider& agent : all()) {
        agent->reset();
    }
    const std::lock_guard lock(m_Mutex);
    m_State = State::Created;
}

void Agents::watchEnd(const std::vector<Provider>& agents) const {
    constexpr int lastPass = 40;
    constexpr milliseconds pause{250};
    for (int pass = 1; pass <= lastPass; ++pass) {
        const auto nextPass = std::chrono::steady_clock::now() + pause;
        if (std::all_of(agents.begin(), agents.end(),
                        [&](const Provider& agent) { return agent->waitForEnd(nextPass); })) {
            agentsLog().debug("checkReady done: OK after %d loops", pass);
            return;
        }
        reportRunningJobs(agents, pass);  // only after the wait: most jobs are just ending
    }
    agentsLog().error("checkReady#%d: some active jobs left though timeout reached", lastPass);
}

void Agents::reportRunningJobs(const std::vector<Provider>& agents, int pass) const {
    for (const Provider& agent : agents) {
        std::vector<Recorder::RunningJob> jobs;
        base::memory::insist([&] { jobs = agent->recorder().runningJobs(); });
        if (!jobs.empty()) {
            agentsLog().warn("checkReady#%d: Active job found: agent:%s proc:%s", pass, agent->name().c_str(),
                             jobs.front().procedure.c_str());
        }
    }
}

void Agents::startWatchdog(milliseconds cycle, milliseconds statisticsCycle) {
    if (m_Watchdog) {
        return;
    }
    agentsLog().debug("Start watchdog with cycleTime=%u", static_cast<unsigned>(cycle.count()));
    try {
        m_Watchdog = std::make_unique<Watchdog>(*this, cycle, statisticsCycle);
    } catch (const std::system_error& error) {
        agentsLog().error("no thread for the watchdog: %s", error.what());
    }
}

void Agents::stopWatchdog() {
    if (m_Watchdog) {
        m_Watchdog.reset();
        agentsLog().debug("Watchdog stopped");
    }
}

void Agents::printStatistics() const {
    const std::vector<Provider> agents = all();
    base::log::DebugStream(&agentsLog()) << "Agent count: " << agents.size();
    std::size_t number = 0;
    for (const Provider& agent : agents) {
        const Recorder::Statistics statistics = agent->recorder().statistics();
        base::log::DebugStream line(&agentsLog());
        line << ++number << "/" << agents.size() << " agent:" << agent->name() << " id:" << statistics.threadId
             << " scheduled:" << statistics.scheduled << " waiting:" << statistics.waiting
             << " done:" << statistics.done << " time:" << statistics.total.count() << "s"
             << " max:" << statistics.longest.count() << "s";
        if (statistics.done != 0) {
            line << " average:" << statistics.total.count() / statistics.done << "s";
        }
    }
    base::memory::logAllocStatistic();
}

bool Agents::setWatchdogTimeout(const std::string& name, milliseconds timeout) {
    const Provider agent = find(name);
    if (!agent) {
        agentsLog().warn(isExternal(name) ? "can't set watchdog for external agent '%s'"
                                          : "can't set watchdog for unknown agent '%s'",
                         name.c_str());
        return false;
    }
    agent->recorder().setWatchdogTimeout(timeout);
    agentsLog().debug("set timeout:=%u for agent '%s'", static_cast<unsigned>(timeout.count()), name.c_str());
    return true;
}

bool Agents::setLogThreshold(const std::string& name, milliseconds threshold) {
    const Provider agent = find(name);
    if (!agent) {
        agentsLog().warn(isExternal(name) ? "can't set log threshold time for external agent '%s'"
                                          : "can't set log threshold time for unknown agent '%s'",
                         name.c_str());
        return false;
    }
    agent->recorder().setLogThreshold(threshold);
    agentsLog().debug("set LogThresholdTime:=%u for agent '%s'", static_cast<unsigned>(threshold.count()),
                      name.c_str());
    return true;
}

Agents::Provider Agents::find(const std::string& name) const {
    const std::lock_guard lock(m_Mutex);
    const auto found = m_Agents.find(name);
    return found == m_Agents.end() ? nullptr : found->second;
}

std::vector<Agents::Provider> Agents::all() const {
    const std::lock_guard lock(m_Mutex);
    return copyAgents();
}

bool Agents::advance(State next, std::vector<Provider>& agents) {
    const std::lock_guard lock(m_Mutex);
    if (next <= m_State) {
        return false;
    }
    agents = copyAgents();  // first: without memory for it, nothing has changed
    m_State = next;
    return true;
}

std::vector<Agents::Provider> Agents::copyAgents() const {
    std::vector<Provider> agents;
    for (const auto& [name, agent] : m_Agents) {
        agents.push_back(agent);
    }
    return agents;
}

}  // namespace qo::core
