#include "exec/AgentProvider.h"

#include <qo/base/memory/Insist.h>
#include <qo/core/Agent.h>

#include <new>
#include <utility>

namespace qo::core {

void* insistOnJob(std::size_t size) {
    void* block = nullptr;
    base::memory::insist([&] { block = ::operator new(size); });
    return block;
}

bool Agent::post(JobHandle&& job) const {
    return m_Provider && m_Provider->post(std::move(job));
}

bool Agent::isAgentThread() {
    return exec::AgentProvider::current() != nullptr;
}

}  // namespace qo::core
