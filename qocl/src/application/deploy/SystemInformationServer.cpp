/*
 * Publishes a proxy through which other components can have the deployer save its persistency or
 * run a runtime command. Wiring calls publish, then desires, then assign, which brings in the
 * worker agent that saving needs. Work on the deployer runs inside the fence: a save is first
 * posted to the worker, while a command runs at once on the thread that delivers the call.
 */
#include "SystemInformationServer.h"

#include <qo/app/deploy/Deploy.h>
#include <qo/app/manager/SystemInformationInterface.h>
#include <qo/comm/Subscription.h>

#include <utility>

namespace qo::app {

using manager::SystemInformationInterface;

// call() tells the operations apart by the address of these objects, not by their text.
const comm::OperationType SystemInformationInterface::SavePersistency{
    "SavePersistency", &comm::recordType<SavePersistencyArg>, &comm::recordType<SavePersistencyResult>, nullptr};

const comm::OperationType SystemInformationInterface::RuntimeCommand{
    "RuntimeCommand", &comm::recordType<RuntimeCommandArg>, &comm::recordType<RuntimeCommandResult>, nullptr};

namespace deploy {

SystemInformationServer::SystemInformationServer(const core::ResourcesBinder& resources)
    : Common(resources),
      m_ProxyMaster(getAgent()) {
    m_ProxyMaster.setAvailable(true);
}

void SystemInformationServer::publish(manager::Conjunctions& published) {
    // Not possible in the constructor: shared_from_this() needs a shared_ptr that already owns the
    // server.
    published.addProxy(typeid(SystemInformationInterface), m_ProxyMaster.proxyTo(shared_from_this()));
}

void SystemInformationServer::desires(manager::Desires& desires) {
    desires.addAgent(workerName);
}

bool SystemInformationServer::assign(const manager::Conjunctions& wired) {
    m_Worker = wired.getAgent(workerName);
    return static_cast<bool>(m_Worker);
}

void SystemInformationServer::call(comm::Call call) {
    if (!m_Deployer) {
        call.refuse();
    } else if (&call.operation() == &SystemInformationInterface::SavePersistency) {
        // The job owns the call and shares the fence, so both outlast this method. The deployer is
        // a bare pointer and may be touched only inside the fence.
        m_Worker.post([deployer = m_Deployer, fence = m_Fence, call = std::move(call)]() mutable {
            fence->run([&] {
                call.result<SystemInformationInterface::SavePersistencyResult>().seconds =
                    deployer->savePersistency(true);
                call.answer();
            });
        });
    } else {
        m_Fence->run([&] {
            const auto& argument = call.argument<SystemInformationInterface::RuntimeCommandArg>();
            call.result<SystemInformationInterface::RuntimeCommandResult>().answer =
                m_Deployer->runtimeCommand(argument.request);
            call.answer();
        });
    }
}

// The interface has no attributes: dropping a registration ends it.
void SystemInformationServer::signIn(comm::Registration /*registration*/) {}
void SystemInformationServer::signOut(const comm::SubscriptionLink& /*link*/) {}

}  // namespace deploy
}  // namespace qo::app
