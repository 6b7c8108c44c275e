#pragma once

#include "DeployInfo.h"

#include <qo/app/deploy/Deploy.h>

#include <chrono>
#include <optional>
#include <string>
#include <vector>

namespace qo::base::log {
class Context;
}

namespace qo::app::deploy {

/// The content of a deploy script.
struct Script {
    using Milliseconds = std::chrono::milliseconds;

    struct Agent {
        std::string name;
        std::optional<Milliseconds> watchdogTimeout;
        std::optional<Milliseconds> logThreshold;
    };

    Milliseconds serviceAgentTimeout{0};  // the watchdog's, for agents that components run on
    Milliseconds workerAgentTimeout{0};   // the same for agents that components ask for
    Milliseconds watchdogCycle{0};        // 0 for no watchdog
    Milliseconds statisticsCycle{0};      // 0 for no statistics
    Milliseconds finishTimeout{300000};
    Milliseconds drainTimeout{300000};
    std::vector<Agent> agents;
    std::vector<DeployInfo> instances;
};

/// Reads a script from outside; the name is for messages. Logs what is wrong with its line. Nothing if the script
/// is unusable, or describes more than about 1000 instances and agents.
std::optional<Script> readScript(const std::string& name, const std::string& text,
                                 const Deploy::VariableResolver& resolver, const base::log::Context& log);

}  // namespace qo::app::deploy
