#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <string>
#include <utility>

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
/// Call start(), stop() and setVariableResolver() from one thread at a time, never from a component. Running components
/// may call the other operations.
class Deploy {
public:
    using VariableResolver = std::function<std::string(const std::string& reference)>;

    /// In bytes. A longer script is refused.
    static constexpr std::size_t maximumScriptSize = 512 * 1024;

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

private:
    VariableResolver m_Resolver;
    std::unique_ptr<Deployment> m_Deployment;  // from a start to its stop
};

/// Registers the components of this module: "SystemInformationServer" and "LogFactories".
void registerBuiltinManagers();

}  // namespace qo::app::deploy
