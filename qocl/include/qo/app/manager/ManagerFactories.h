#pragma once

#include <qo/app/manager/Common.h>

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace qo::app::manager {

/// Creates the components of one manager type.
struct ManagerFactory {
    std::string name;  // in the deploy script: "JsonWsCommunication"

    /// Returning null leaves the component out. Also called with an empty agent, to list what a component offers.
    std::function<std::shared_ptr<Common>(const core::ResourcesBinder& resources)> create;

    bool runsWithoutAgent = false;
};

/// All components that this process can deploy, in the order of their registration. Fill it before the first deployment
/// starts; from then on it is only read.
///
///     const auto createClock = [](const auto& resources) { return std::make_shared<Clock>(resources); };
///     ManagerFactories::add({"Clock", createClock});
class ManagerFactories {
public:
    static void add(ManagerFactory factory);
    static void addAll(const std::vector<ManagerFactory>& factories);
    static const std::vector<ManagerFactory>& all();

    /// Call only while no deployment starts or runs.
    static void clear();

    /// The first one of that name, or null.
    static const ManagerFactory* find(const std::string& name);
};

/// Registers a component while the program is loaded. In a static library the linker drops an object file that nobody
/// refers to, and this with it: call ManagerFactories::add() there.
///
///     const ManagerFactoryRegistration registration({"Clock", createClock});
struct ManagerFactoryRegistration {
    explicit ManagerFactoryRegistration(ManagerFactory factory) { ManagerFactories::add(std::move(factory)); }
};

}  // namespace qo::app::manager
