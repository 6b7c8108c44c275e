#pragma once

#include <qo/base/log/Context.h>

#include <memory>
#include <string>

namespace qo::app::deploy {

class Deployment;

/// Runs the components that a deploy script lists: creates them on their agents, connects them, boots them, and ends
/// them in order.
///
///     Deploy deployer;
///     if (deployer.start("deploy.json", readFile("deploy.json"))) {
///         ...
///     }
///     deployer.savePersistency(false);
///     deployer.stop();
///
/// One thread starts and stops. Components may call the other operations while they run.
class Deploy {
public:
    Deploy();
    Deploy(const Deploy&) = delete;
    Deploy& operator=(const Deploy&) = delete;
    ~Deploy();  // stops what still runs

    /// True when all that the script requires was created and connected; the components are then booting. The name is
    /// for messages. What was started before is stopped first.
    bool start(const std::string& scriptName, const std::string& script);

    /// Asks every component that has something to save to do so. With `wait`, gives the seconds until all had saved, or
    /// until 30 seconds were over; else 0 at once, and stop() waits.
    double savePersistency(bool wait);

    /// Returns when all components have ended and are deleted. Also cleans up after a start that failed.
    void stop();

    /// Executes a command in JSON, such as {"Command": "AgentLogThreshold", "Params": {"Agent": "Map", "Time": 500}},
    /// and gives it back with its "Result".
    std::string runtimeCommand(const std::string& request);

private:
    const base::log::ContextStandard m_Log{typeid(Deploy)};
    std::unique_ptr<Deployment> m_Deployment;  // from a start to its stop
};

/// Makes the components of this module known: "SystemInformationServer" and "LogFactories".
void registerBuiltinManagers();

}  // namespace qo::app::deploy
