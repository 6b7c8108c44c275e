#pragma once

#include "DeployInfo.h"
#include "JobFence.h"
#include "PendingSaves.h"
#include "Script.h"

#include <qo/app/deploy/Deploy.h>
#include <qo/base/log/Context.h>
#include <qo/core/Agents.h>

#include <chrono>
#include <condition_variable>
#include <memory>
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
    Deployment(Deploy& deployer, const char* logSubName) : m_Deployer(deployer), m_Log(typeid(Deploy), logSubName) {}
    Deployment(const Deployment&) = delete;
    Deployment& operator=(const Deployment&) = delete;

    /// The components of the ancestors are candidates for the wiring, too.
    bool start(const std::string& scriptName, const std::string& script, const Deploy::VariableResolver& resolver,
               const std::vector<Deployment*>& ancestors);
    void stop();

    double savePersistency(bool wait);
    core::Agents& agents() { return m_Agents; }

private:
    void prepareAgents();
    bool createInstances();
    bool create(DeployInfo& info, std::vector<std::string>& used);
    void logInstanceCounts(const std::vector<std::string>& used);
    void launch(const std::vector<Deployment*>& ancestors);
    bool wire(const std::vector<Deployment*>& ancestors);
    void boot();
    void postStartupDelays();
    void postStartupDelay(const core::Agent& agent, const std::string& name, std::chrono::milliseconds delay);
    void logDeploy(const std::string& scriptName);

    void endStartupDelays();
    void finish();
    void callFinish(DeployInfo& info);
    std::vector<DeployInfo*> takeBooted(Patience& patience, std::vector<DeployInfo*>& waiting);
    void drain();
    bool waitForFinish(Patience& patience, std::vector<DeployInfo*>& infos);
    void release();

    /// Posts a job that may point to this deployment and its components. False if the agent refuses it.
    template <class Work>
    bool post(const core::Agent& agent, Work work);

    std::vector<DeployInfo*> createdInfos();
    void set(bool& flag);

    Deploy& m_Deployer;
    const base::log::ContextStandard m_Log;
    Script m_Script;  // its instances don't move once agents run
    bool m_Started = false;
    std::vector<DeployInfo*> m_ToFinish;  // the created instances, except those whose agent refused to boot them

    std::mutex m_Mutex;                 // guards m_Stopping, and which instances have booted
    std::condition_variable m_Changed;  // one of these, or a component has finished
    bool m_Stopping = false;

    // Shared with jobs, which may outlive the deployment on an external agent.
    const std::shared_ptr<JobFence> m_Fence = std::make_shared<JobFence>();
    const std::shared_ptr<PendingSaves> m_Saves = std::make_shared<PendingSaves>();

    core::Agents m_Agents;  // ends before what its jobs use
};

}  // namespace qo::app::deploy
