#include "exec/AgentProvider.h"

#include <qo/core/Agent.h>

#include <utility>

namespace qo::core {

bool Agent::post(JobHandle&& job) const {
    return m_Provider && m_Provider->post(std::move(job));
}

bool Agent::isAgentThread() {
    return exec::AgentProvider::current() != nullptr;
}

}  // namespace qo::core
