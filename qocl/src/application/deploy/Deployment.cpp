#include "Deployment.h"

#include "../Patience.h"
#include "DeployLog.h"
#include "InformationDump.h"
#include "SystemInformationServer.h"
#include "Wiring.h"

#include <qo/app/manager/ManagerFactories.h>
#include <qo/base/config/Configuration.h>
#include <qo/base/log/Assertion.h>

#include <algorithm>
#include <map>
#include <utility>

namespace qo::app::deploy {

using base::config::Configuration;
using manager::ManagerFactories;
using manager::ManagerFactory;

namespace {

std::string listNames(const std::vector<DeployInfo*>& infos) {
    std::string names;
    for (const DeployInfo* info : infos) {
        names += " {" + info->name + "}";
    }
    return names;
}

}  // namespace

template <class Work>
bool Deployment::post(const core::Agent& agent, Work work) {
    return agent.post([fence = m_Fence, work = std::move(work)]() mutable { fence->run(work); });
}

bool Deployment::start(const std::string& scriptName, const std::string& script,
                       const Deploy::VariableResolver& resolver, const std::vector<Deployment*>& ancestors) {
    std::optional<Script> read = readScript(scriptName, script, resolver, m_Log);
    if (!read) {
        dumpInformation(false);
        return false;
    }
    m_Script = std::move(*read);
    prepareAgents();
    if (createInstances()) {
        launch(ancestors);
    } else {
        m_Log.error("create instances failed");
    }
    logDeploy(scriptName);
    return m_Started;
}

void Deployment::prepareAgents() {
    for (const Script::Agent& agent : m_Script.agents) {
        if (agent.watchdogTimeout || agent.logThreshold) {
            m_Agents.getOrCreate(agent.name);
        }
        if (agent.watchdogTimeout) {
            m_Agents.setWatchdogTimeout(agent.name, *agent.watchdogTimeout);
        }
        if (agent.logThreshold) {
            m_Agents.setLogThreshold(agent.name, *agent.logThreshold);
        }
    }
}

bool Deployment::createInstances() {
    bool allCreated = true;
    std::vector<std::string> used;
    for (DeployInfo& info : m_Script.instances) {
        allCreated &= create(info, used);
    }
    logInstanceCounts(used);
    return allCreated;
}

// False for a component that must exist and can't. Adds the factory to `used` if it was called, whatever it returned.
bool Deployment::create(DeployInfo& info, std::vector<std::string>& used) {
    const ManagerFactory* factory = ManagerFactories::find(info.name);
    if (!factory && info.optional) {
        m_Log.debug("create %s not existing but optional", info.name.c_str());
        return true;
    }
    if (!factory) {
        m_Log.error("create %s not existing", info.name.c_str());
        return false;
    }
    if (!Configuration::getSection("manager").getBool("enable_" + info.alias, info.enabled)) {
        m_Log.debug("create %s disabled", info.name.c_str());
        return true;
    }
    core::Agent agent;
    if (!factory->runsWithoutAgent) {
        if (info.serviceAgent.empty()) {
            m_Log.warn("service agent name must not empty creating %s", info.name.c_str());
            return false;
        }
        agent = m_Agents.getOrCreate(info.serviceAgent, m_Script.serviceAgentTimeout);
    }
    info.instance = factory->create(core::ResourcesBinder(std::move(agent)));
    used.push_back(info.name);
    m_Log.verbose("create %s", info.name.c_str());
    return true;
}

void Deployment::logInstanceCounts(const std::vector<std::string>& used) {
    std::map<std::string, int> counts;
    for (const ManagerFactory& factory : ManagerFactories::all()) {
        counts[factory.name] = 0;
    }
    for (const std::string& name : used) {
        ++counts[name];
    }
    m_Log.debug("available manager implementations:%d instances:%d", static_cast<int>(ManagerFactories::all().size()),
                static_cast<int>(used.size()));
    for (const auto& [name, count] : counts) {
        if (count != 1) {
            m_Log.debug("instance:%s count:%d", name.c_str(), count);
        }
    }
}

// Agents run, but hold their jobs back until all components are wired.
void Deployment::launch(const std::vector<Deployment*>& ancestors) {
    if (m_Script.watchdogCycle.count() != 0) {
        m_Agents.startWatchdog(m_Script.watchdogCycle, m_Script.statisticsCycle);
    }
    if (!m_Agents.start()) {  // components of an agent that can't start stay idle
        base::log::debugAssertionFailed(__FILE__, __LINE__, "m_Agents.start()");
    }
    if (!wire(ancestors)) {
        return;
    }
    for (const DeployInfo& info : m_Script.instances) {
        if (auto* server = dynamic_cast<SystemInformationServer*>(info.instance.get())) {
            server->setDeployer(m_Deployer, m_Fence);
        }
    }
    m_Started = true;  // before the boot, which begins at once on an external agent
    try {
        postStartupDelays();
        boot();
        m_Agents.openStartGate();
    } catch (...) {  // without memory; behind the shut gate nothing boots, so `stop` mustn't wait for that
        m_Started = false;
        throw;
    }
}

bool Deployment::wire(const std::vector<Deployment*>& ancestors) {
    std::vector<DeployInfo*> candidates = createdInfos();
    for (Deployment* ancestor : ancestors) {
        const std::vector<DeployInfo*> inherited = ancestor->createdInfos();
        candidates.insert(candidates.end(), inherited.begin(), inherited.end());
    }
    return Wiring(m_Deployer, m_Agents, m_Script.workerAgentTimeout, std::move(candidates), m_Log)
        .wire(m_Script.instances);
}

// Components on one agent boot after the shortest delay that one of them asks for; 0 asks for nothing.
void Deployment::postStartupDelays() {
    const base::config::Section section = Configuration::getSection("main");
    std::map<std::string, std::chrono::milliseconds> delays;
    std::vector<const DeployInfo*> firsts;
    for (const DeployInfo* info : createdInfos()) {
        const std::chrono::milliseconds delay(
            section.getUInt("startup_delay_" + info->alias, static_cast<std::uint32_t>(info->startupDelay.count())));
        if (!info->instance->getAgent() || delay.count() == 0) {
            continue;
        }
        const auto [entry, isFirst] = delays.emplace(info->serviceAgent, delay);
        if (isFirst) {
            firsts.push_back(info);
        } else if (entry->second != delay) {
            const auto shorter = std::min(entry->second, delay);
            m_Log.warn("Startup delay ambiguous '%s' reduce %u to %u for agent '%s'", longText(*info).c_str(),
                       static_cast<unsigned>(entry->second.count()), static_cast<unsigned>(shorter.count()),
                       entry->first.c_str());
            entry->second = shorter;
        }
    }
    for (const DeployInfo* info : firsts) {
        postStartupDelay(info->instance->getAgent(), info->serviceAgent, delays[info->serviceAgent]);
    }
}

void Deployment::postStartupDelay(const core::Agent& agent, const std::string& name, std::chrono::milliseconds delay) {
    post(agent, [this, name, delay] {
        const int milliseconds = static_cast<int>(delay.count());
        m_Log.verbose("%s StartupDelay %d", name.c_str(), milliseconds);
        {
            std::unique_lock lock(m_Mutex);
            m_Changed.wait_for(lock, delay, [this] { return m_Stopping; });
        }
        m_Log.debug("%s StartupDelay %d over", name.c_str(), milliseconds);
    });
}

void Deployment::boot() {
    for (DeployInfo* info : createdInfos()) {
        const auto bootAndReport = [this, info] {
            info->instance->boot();
            set(info->booted);
        };
        if (!info->instance->getAgent()) {
            set(info->booted);
        } else if (!post(info->instance->getAgent(), bootAndReport)) {
            continue;  // its agent doesn't run, so there is nothing to finish or to wait for
        }
        m_ToFinish.push_back(info);
    }
}

void Deployment::logDeploy(const std::string& scriptName) {
    NDeployLog::DeployLog log = makeDeployLog(scriptName, m_Script.instances, m_Started);
    if (!m_Started) {
        m_Log.debug(log);
        return;
    }
    // The record is large: log it a second later, so that it doesn't slow down the boot.
    const char* const name = SystemInformationServer::workerName;
    const core::Agent worker = m_Agents.getOrCreate(name);
    postStartupDelay(worker, name, std::chrono::seconds(1));
    post(worker, [this, log = std::move(log)] { m_Log.debug(log); });
}

double Deployment::savePersistency(bool wait) {
    if (!m_Started) {
        return 0;  // nothing has booted, and nothing will run
    }
    m_Log.debug("start schedule savePersistency");
    for (const DeployInfo* info : createdInfos()) {
        auto* const component = dynamic_cast<manager::ISavePersistency*>(info->instance.get());
        if (component && info->instance->getAgent()) {
            m_Log.verbose("Schedule \"savePersistency\" for %s", info->name.c_str());
            PendingSaves::Ticket ticket(m_Saves, info->name);
            post(info->instance->getAgent(), [component, ticket = std::move(ticket)]() mutable {
                ticket.begin();
                component->savePersistency();
            });
        }
    }
    return wait ? m_Saves->wait(m_Log) : 0;
}

void Deployment::stop() {
    endStartupDelays();
    m_Saves->wait(m_Log);
    if (m_Started) {
        finish();
        drain();
    } else {
        m_Log.warn("fast stop, no calling of power down, finish or drain because of unsuccessful startup");
    }
    m_Agents.stop();
    m_Fence->close();
    m_Agents.stopWatchdog();
    if (m_Started && m_Script.statisticsCycle.count() != 0) {
        m_Agents.printStatistics();
    }
    release();
}

void Deployment::endStartupDelays() {
    const std::lock_guard lock(m_Mutex);
    m_Stopping = true;
    m_Changed.notify_all();
}

// Calls finish() of each component as soon as it has booted.
void Deployment::finish() {
    m_Log.debug("start finish");
    Patience patience(m_Script.finishTimeout);
    while (!m_ToFinish.empty()) {
        const std::vector<DeployInfo*> booted = takeBooted(patience, m_ToFinish);
        if (booted.empty()) {
            m_Log.error("abort finish() after timeout: [%s]", listNames(m_ToFinish).c_str());
            break;
        }
        for (DeployInfo* info : booted) {
            callFinish(*info);
        }
    }
    m_Log.debug("finish ready after %.2lfs", patience.seconds());
}

void Deployment::callFinish(DeployInfo& info) {
    manager::Common& component = *info.instance;
    if (!component.getAgent()) {
        component.markFinished();
    } else if (m_Agents.isExternal(info.serviceAgent)) {
        m_Log.warn("direct call_finish() for %s", info.name.c_str());
        component.call_finish();  // this may be that agent's thread, where a posted job would never run
    } else {
        post(component.getAgent(), [this, &component] {
            component.call_finish();
            const std::lock_guard lock(m_Mutex);
            m_Changed.notify_all();
        });
    }
}

// Waits until at least one has booted. Returns none after the time-out.
std::vector<DeployInfo*> Deployment::takeBooted(Patience& patience, std::vector<DeployInfo*>& waiting) {
    std::unique_lock lock(m_Mutex);
    auto firstBooted = waiting.end();
    const auto someBooted = [&] {
        firstBooted =
            std::stable_partition(waiting.begin(), waiting.end(), [](const DeployInfo* info) { return !info->booted; });
        return firstBooted != waiting.end();
    };
    patience.wait(lock, m_Changed, someBooted, [&](double seconds) {
        m_Log.warn("finish() waiting time=%.1f: [%s]", seconds, listNames(waiting).c_str());
    });
    const std::vector<DeployInfo*> booted(firstBooted, waiting.end());
    waiting.erase(firstBooted, waiting.end());
    return booted;
}

void Deployment::drain() {
    m_Log.debug("check drain");
    Patience patience(m_Script.drainTimeout);
    std::vector<DeployInfo*> infos = createdInfos();
    if (!waitForFinish(patience, infos)) {
        return;
    }
    m_Log.debug("start drain");
    const auto isDrained = [](const DeployInfo* info) { return info->instance->isDrained(); };
    for (;;) {
        infos.erase(std::remove_if(infos.begin(), infos.end(), isDrained), infos.end());
        if (infos.empty()) {
            break;
        }
        const auto report = [&](double seconds) {
            m_Log.warn("drain() waiting time=%.1f: [%s]", seconds, listNames(infos).c_str());
        };
        if (!patience.pause(report)) {
            m_Log.error("abort drain() after timeout: [%s]", listNames(infos).c_str());
            return;
        }
    }
    m_Log.debug("drain ready after %.2lfs", patience.seconds());
}

// Leaves out the components that never booted.
bool Deployment::waitForFinish(Patience& patience, std::vector<DeployInfo*>& infos) {
    std::unique_lock lock(m_Mutex);
    infos.erase(std::remove_if(infos.begin(), infos.end(), [](const DeployInfo* info) { return !info->booted; }),
                infos.end());
    std::vector<DeployInfo*> unfinished = infos;
    const auto allFinished = [&unfinished] {
        unfinished.erase(std::remove_if(unfinished.begin(), unfinished.end(),
                                        [](const DeployInfo* info) { return info->instance->isFinished(); }),
                         unfinished.end());
        return unfinished.empty();
    };
    const auto report = [&](double seconds) {
        m_Log.warn("drain() waiting time=%.1f for finish: [%s]", seconds, listNames(unfinished).c_str());
    };
    if (patience.wait(lock, m_Changed, allFinished, report)) {
        return true;
    }
    m_Log.error("abort drain() after timeout: [%s]", listNames(unfinished).c_str());
    return false;
}

void Deployment::release() {
    auto& infos = m_Script.instances;
    for (auto info = infos.rbegin(); info != infos.rend(); ++info) {
        info->published = {};
        info->desires = {};
        info->wired = {};
    }
    for (auto info = infos.rbegin(); info != infos.rend(); ++info) {
        info->instance.reset();
    }
    m_ToFinish.clear();
    infos.clear();
}

std::vector<DeployInfo*> Deployment::createdInfos() {
    std::vector<DeployInfo*> created;
    for (DeployInfo& info : m_Script.instances) {
        if (info.instance) {
            created.push_back(&info);
        }
    }
    return created;
}

void Deployment::set(bool& flag) {
    const std::lock_guard lock(m_Mutex);
    flag = true;
    m_Changed.notify_all();
}

}  // namespace qo::app::deploy
