#pragma once

#include <qo/core/Agents.h>

#include <cstddef>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace qo::app::deploy {

class Deployment;

/// Runs the components that a deploy script lists: creates them on their agents, connects them, boots them, and ends
/// them in order. Can be started any number of times; it runs one deployment at a time.
///
///     Deploy deployer;
///     if (deployer.start("deploy.json", script)) {
///         deployer.savePersistency(false);
///     }
///     deployer.stop();
///
/// Call start(), stop() and the setters from one thread at a time, never from a component; that holds for a parent and
/// its children together. Running components may call the other operations.
class Deploy {
public:
    using VariableResolver = std::function<std::string(const std::string& reference)>;

    /// In bytes. A longer script is refused.
    static constexpr std::size_t maximumScriptSize = 512 * 1024;

    /// A deployer that logs in the context "qo::app::deploy::Deploy::<logSubName>", unless that is null. Its components
    /// are also offered what those of the parent, and of the parent's parents, publish at the time of start(); an offer
    /// from a nearer deployer comes first. The parent may be null. Stop a child before its parent.
    static std::shared_ptr<Deploy> create(const char* logSubName, std::shared_ptr<Deploy> parent);

    Deploy();
    Deploy(const Deploy&) = delete;
    Deploy& operator=(const Deploy&) = delete;
    ~Deploy();  // stops what still runs

    /// Stops the previous deployment first. True if all that the script requires was created and connected; the
    /// components are then booting. The name is for messages.
    bool start(const std::string& scriptName, const std::string& script);

    /// Asks every component that has something to save to do so. With `wait`, returns the seconds until all had saved,
    /// 30 at most. Without, returns 0 at once, and stop() waits.
    double savePersistency(bool wait);

    /// Returns when all components have ended and are deleted. Also cleans up after a start that failed.
    void stop();

    /// Executes a command in JSON, such as {"Command": "AgentLogThreshold", "Params": {"Agent": "Map", "Time": 500}},
    /// and returns it with its "Result".
    std::string runtimeCommand(const std::string& request);

    /// Sets what replaces each "${reference}" in the "Enabled" texts of later starts. An empty function restores
    /// resolveVariable().
    void setVariableResolver(VariableResolver resolver) { m_Resolver = std::move(resolver); }

    /// "section.key" gives that setting, or an empty text. A reference without a full stop stands for itself.
    static std::string resolveVariable(const std::string& reference);

    /// Lets later starts run components on agents that belong to somebody else: those of another core::Agents.
    /// The deployer can neither hold back nor stop such an agent, so for a component on it:
    /// - jobs that it posts during the wiring may run at once;
    /// - finish() is called on the thread that stops, not on the agent;
    /// - isDrained() must return true only when none of its jobs is left, because the component is deleted then;
    /// - a failed start or a time-out deletes it without waiting for that, so its jobs should hold it weakly.
    /// The deployer's own jobs do nothing if they come to run after stop().
    void setExternalAgentSource(core::Agents::ExternalSource source) { m_ExternalAgents = std::move(source); }

private:
    /// The running deployments of the parent and its parents, the nearest first.
    std::vector<Deployment*> ancestors() const;

    std::string m_LogSubName;
    std::shared_ptr<Deploy> m_Parent;
    VariableResolver m_Resolver;
    core::Agents::ExternalSource m_ExternalAgents;
    std::unique_ptr<Deployment> m_Deployment;  // from a start to its stop
};

/// Registers the components of this module: "SystemInformationServer" and "LogFactories".
void registerBuiltinManagers();

}  // namespace qo::app::deploy
