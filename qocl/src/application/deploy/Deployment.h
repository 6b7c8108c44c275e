#pragma once

#include "DeployInfo.h"
#include "PendingSaves.h"
#include "Script.h"

#include <qo/base/log/Context.h>
#include <qo/core/Agents.h>

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <string>
#include <vector>

namespace qo::app::deploy {

class Deploy;
class Patience;

/// One deployment, from its script to the end of its components. The deployer's thread starts and stops it; components
/// may save and change agents meanwhile.
class Deployment {
public:
    Deployment(Deploy& deployer, const base::log::Context& log) : m_Deployer(deployer), m_Log(log) {}
    Deployment(const Deployment&) = delete;
    Deployment& operator=(const Deployment&) = delete;

    bool start(const std::string& scriptName, const std::string& script);
    void stop();

    double savePersistency(bool wait);
    core::Agents& agents() { return m_Agents; }

private:
    void prepareAgents();
    bool createInstances();
    bool create(DeployInfo& info);
    void logInstanceCounts();
    void launch();
    void boot();
    void postStartupDelays();
    void postStartupDelay(const core::Agent& agent, const std::string& name, std::chrono::milliseconds delay);
    void logDeploy(const std::string& scriptName);

    void endStartupDelays();
    void finish();
    std::vector<DeployInfo*> takeBooted(Patience& patience, std::vector<DeployInfo*>& waiting);
    void drain();
    bool waitForFinish(Patience& patience, std::vector<DeployInfo*>& infos);
    void release();

    std::vector<DeployInfo*> createdInfos();
    void set(bool& flag);

    Deploy& m_Deployer;
    const base::log::Context& m_Log;
    Script m_Script;  // its instances don't move once agents run
    bool m_Started = false;

    std::mutex m_Mutex;  // guards m_Stopping, and which instances have booted and finished
    std::condition_variable m_Changed;
    bool m_Stopping = false;

    PendingSaves m_Saves;
    core::Agents m_Agents;  // ends before what its jobs use
};

}  // namespace qo::app::deploy
