#pragma once

#include "DeployInfo.h"
#include "PendingSaves.h"
#include "Script.h"

#include <qo/app/deploy/Deploy.h>
#include <qo/base/log/Context.h>
#include <qo/core/Agents.h>

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <string>
#include <vector>

namespace qo::app {
class Patience;
}

namespace qo::app::deploy {

/// The state of one start of a Deploy: the script, its components and their agents. Deploy.h says what the operations
/// do and which threads may call them.
class Deployment {
public:
    explicit Deployment(Deploy& deployer) : m_Deployer(deployer) {}
    Deployment(const Deployment&) = delete;
    Deployment& operator=(const Deployment&) = delete;

    bool start(const std::string& scriptName, const std::string& script, const Deploy::VariableResolver& resolver);
    void stop();

    double savePersistency(bool wait);
    core::Agents& agents() { return m_Agents; }

private:
    void prepareAgents();
    bool createInstances();
    bool create(DeployInfo& info, std::vector<std::string>& used);
    void logInstanceCounts(const std::vector<std::string>& used);
    void launch();
    void boot();
    void postStartupDelays();
    void postStartupDelay(const core::Agent& agent, const std::string& name, std::chrono::milliseconds delay);
    void logDeploy(const std::string& scriptName);

    void endStartupDelays();
    void finish();
    void postFinish(DeployInfo& info);
    std::vector<DeployInfo*> takeBooted(Patience& patience, std::vector<DeployInfo*>& waiting);
    void drain();
    bool waitForFinish(Patience& patience, std::vector<DeployInfo*>& infos);
    void release();

    std::vector<DeployInfo*> createdInfos();
    void set(bool& flag);

    Deploy& m_Deployer;
    const base::log::ContextStandard m_Log{typeid(Deploy)};
    Script m_Script;  // its instances don't move once agents run
    bool m_Started = false;

    std::mutex m_Mutex;                 // guards m_Stopping, and which instances have booted
    std::condition_variable m_Changed;  // one of these, or a component has finished
    bool m_Stopping = false;

    PendingSaves m_Saves;
    core::Agents m_Agents;  // ends before what its jobs use
};

}  // namespace qo::app::deploy
