#pragma once

#include <qo/app/manager/Common.h>
#include <qo/app/manager/Conjunctions.h>

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace qo::app::deploy {

/// A rule of the deploy script: conjunctions or desires that match the pattern get the role's name and taste.
struct Role {
    std::string interfacePattern;
    std::string name;
    std::string taste;  // with the "#" that separates it from a name, or empty
};

/// One instance of the deploy script: its settings, its component and the result of its wiring.
struct DeployInfo {
    std::string name;   // of the manager type
    std::string alias;  // by which the configuration knows the instance
    std::string serviceAgent;
    std::vector<Role> exportRoles;
    std::vector<Role> importRoles;
    std::chrono::milliseconds startupDelay{0};
    bool optional = false;
    bool enabled = true;
    std::map<std::string, std::string> parameters;
    std::string origin;  // "deploy.json:12"

    std::shared_ptr<manager::Common> instance;  // null when it wasn't created

    manager::Conjunctions published;
    manager::Desires desires;
    manager::Conjunctions wired;
    std::vector<std::string> providers;  // of what was wired, in the same order
    std::vector<manager::Desire> missing;
    std::uint32_t ambiguityCount = 0;
    bool assigned = false;
    std::chrono::duration<double, std::milli> wiringTime{0};

    bool booted = false;  // guarded by the deployment's mutex
};

/// The name, with alias and roles where there are any: "instance:Clock [ alias:wall import:[(Time::.*)] ]".
std::string longText(const DeployInfo& info);

}  // namespace qo::app::deploy
