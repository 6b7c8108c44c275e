#include "Deployment.h"
#include "InformationDump.h"
#include "RuntimeCommand.h"
#include "SystemInformationServer.h"

#include <qo/app/deploy/Deploy.h>
#include <qo/app/manager/ManagerFactories.h>

#include <utility>

namespace qo::app::deploy {

Deploy::Deploy() = default;

Deploy::~Deploy() {
    stop();
}

bool Deploy::start(const std::string& scriptName, const std::string& script) {
    stop();
    m_Deployment = std::make_unique<Deployment>(*this, m_Log);
    return m_Deployment->start(scriptName, script);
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

void registerBuiltinManagers() {
    using manager::ManagerFactories;
    ManagerFactories::add({"SystemInformationServer", [](core::Agent agent) {
                               return std::make_shared<SystemInformationServer>(std::move(agent));
                           }});
    const auto logFactories = [](core::Agent /*none*/) {
        dumpInformation(true);
        return std::make_shared<manager::Common>();
    };
    ManagerFactories::add({logFactoriesName, logFactories, true});
}

}  // namespace qo::app::deploy
