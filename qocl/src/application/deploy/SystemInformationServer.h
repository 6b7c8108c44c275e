#pragma once

#include "JobFence.h"

#include <qo/app/manager/Common.h>
#include <qo/comm/Call.h>
#include <qo/comm/DynamicProxy.h>
#include <qo/comm/IService.h>

#include <memory>
#include <utility>

namespace qo::app::deploy {

class Deploy;

/// Serves manager::SystemInformationInterface. Saving is waited for on a worker agent, so that the server stays free.
class SystemInformationServer final : public manager::Common,
                                      public comm::IService,
                                      public std::enable_shared_from_this<SystemInformationServer> {
public:
    /// The agent for slow work; the deployer uses it too.
    static constexpr const char* workerName = "SystemInformationWorker";

    explicit SystemInformationServer(const core::ResourcesBinder& resources);

    /// Call before the component boots. The deployer is used only inside the fence, which it closes before it ends.
    void setDeployer(Deploy& deployer, std::shared_ptr<JobFence> fence) {
        m_Deployer = &deployer;
        m_Fence = std::move(fence);
    }

    void publish(manager::Conjunctions& published) override;
    void desires(manager::Desires& desires) override;
    bool assign(const manager::Conjunctions& wired) override;

    void call(comm::Call call) override;
    void signIn(comm::Registration registration) override;
    void signOut(const comm::SubscriptionLink& link) override;

private:
    comm::ProxyMaster m_ProxyMaster;
    Deploy* m_Deployer = nullptr;
    std::shared_ptr<JobFence> m_Fence;
    core::Agent m_Worker;
};

}  // namespace qo::app::deploy
