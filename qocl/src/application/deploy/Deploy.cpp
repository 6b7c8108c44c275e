#include "Deployment.h"
#include "InformationDump.h"
#include "RuntimeCommand.h"
#include "SystemInformationServer.h"

#include <qo/app/deploy/Deploy.h>
#include <qo/app/manager/ManagerFactories.h>
#include <qo/base/config/Configuration.h>
#include <qo/base/strings/Text.h>

#include <utility>

namespace qo::app::deploy {

std::shared_ptr<Deploy> Deploy::create(const char* logSubName, std::shared_ptr<Deploy> parent) {
    auto deployer = std::make_shared<Deploy>();
    deployer->m_LogSubName = logSubName ? logSubName : "";
    deployer->m_Parent = std::move(parent);
    return deployer;
}

Deploy::Deploy() = default;

Deploy::~Deploy() {
    stop();
}

bool Deploy::start(const std::string& scriptName, const std::string& script) {
    stop();
    m_Deployment = std::make_unique<Deployment>(*this, m_LogSubName.empty() ? nullptr : m_LogSubName.c_str());
    m_Deployment->agents().setExternalSource(m_ExternalAgents);
    return m_Deployment->start(scriptName, script, m_Resolver ? m_Resolver : resolveVariable, ancestors());
}

std::vector<Deployment*> Deploy::ancestors() const {
    std::vector<Deployment*> deployments;
    for (const Deploy* parent = m_Parent.get(); parent; parent = parent->m_Parent.get()) {
        if (parent->m_Deployment) {
            deployments.push_back(parent->m_Deployment.get());
        }
    }
    return deployments;
}

double Deploy::savePersistency(bool wait) {
    return m_Deployment ? m_Deployment->savePersistency(wait) : 0;
}

void Deploy::stop() {
    if (m_Deployment) {
        m_Deployment->stop();
        m_Deployment.reset();
    }
}

std::string Deploy::runtimeCommand(const std::string& request) {
    return executeCommand(request, m_Deployment ? &m_Deployment->agents() : nullptr);
}

std::string Deploy::resolveVariable(const std::string& reference) {
    const std::vector<std::string> names = base::strings::split(reference, ".");
    return names.size() < 2 ? reference : base::config::Configuration::getSection(names[0]).getString(names[1]);
}

void registerBuiltinManagers() {
    using manager::ManagerFactories;
    ManagerFactories::add({"SystemInformationServer", [](const core::ResourcesBinder& resources) {
                               return std::make_shared<SystemInformationServer>(resources);
                           }});
    const auto logFactories = [](const core::ResourcesBinder& /*none*/) {
        dumpInformation(true);
        return std::make_shared<manager::Common>();
    };
    ManagerFactories::add({logFactoriesName, logFactories, true});
}

}  // namespace qo::app::deploy
