#pragma once

#include <qo/core/Agent.h>
#include <qo/core/memory/Model.h>

#include <utility>

namespace qo::core {

struct AllocatorBinder {
    memory::Model* model = nullptr;  // outlives whatever is allocated from it
};

struct AgentBinder {
    Agent agent;
};

/// What a component works with: the model that its objects are allocated from, and the agent that runs its jobs. The
/// deployer gives one to each component, which passes it on to its facades and clients. Copies are cheap.
struct ResourcesBinder : AllocatorBinder, AgentBinder {
    /// No model and no agent: every allocation fails, and every job is refused.
    ResourcesBinder() = default;
    ResourcesBinder(memory::Model* source, Agent runner) : AllocatorBinder{source}, AgentBinder{std::move(runner)} {}

    /// With the default model.
    explicit ResourcesBinder(Agent runner) : ResourcesBinder(&memory::defaultModel(), std::move(runner)) {}
};

}  // namespace qo::core
