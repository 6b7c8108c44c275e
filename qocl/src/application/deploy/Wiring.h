#pragma once

#include "DeployInfo.h"

#include <qo/base/strings/Regex.h>
#include <qo/core/Agents.h>

#include <chrono>
#include <utility>
#include <vector>

namespace qo::base::log {
class Context;
}

namespace qo::app::deploy {

class Deploy;

/// Gives each component what it desires: agents, texts of its script entry, the deployer, and what other components
/// publish. Whatever is missing or ambiguous is logged and noted in the component's record.
class Wiring {
public:
    /// The candidates are the instances whose offers are searched, in this order. They must outlive the wiring.
    Wiring(Deploy& deployer, core::Agents& agents, std::chrono::milliseconds workerAgentTimeout,
           std::vector<DeployInfo*> candidates, const base::log::Context& log)
        : m_Deployer(deployer),
          m_Agents(agents),
          m_WorkerAgentTimeout(workerAgentTimeout),
          m_Candidates(std::move(candidates)),
          m_Log(log) {}

    /// False when a component can't work with what it got; the others are wired all the same.
    bool wire(std::vector<DeployInfo>& infos) const;

private:
    bool wire(DeployInfo& info) const;
    void fulfil(manager::Desire& desire, DeployInfo& info) const;
    void fulfilString(const manager::Desire& desire, DeployInfo& info) const;
    void fulfilFromOthers(manager::Desire& desire, DeployInfo& info) const;
    void reportMissing(const manager::Desire& desire, const std::string& name, DeployInfo& info) const;
    std::string resolveRole(const std::string& name, const std::string& taste, const std::vector<Role>& roles) const;

    Deploy& m_Deployer;
    core::Agents& m_Agents;
    const std::chrono::milliseconds m_WorkerAgentTimeout;
    const std::vector<DeployInfo*> m_Candidates;
    const base::log::Context& m_Log;
    mutable base::strings::Regex::Budget m_RegexBudget;
};

}  // namespace qo::app::deploy
