#pragma once

#include "Awaited.h"
#include "Events.h"

#include <qo/core/Agents.h>
#include <qo/core/ResourcesBinder.h>

#include <functional>
#include <future>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

/// An agent for the client objects and one for whoever serves them.
class Runtime {
public:
    Runtime() {
        m_Agents.start();
        m_Agents.openStartGate();
    }

    /// Returns when all that was under way has arrived: the path to the provider and back has one job on each agent.
    void settle() const {
        for (const auto* side : {&provider, &application, &provider, &application}) {
            std::packaged_task<void()> job([] {});
            auto done = job.get_future();
            side->agent.post(std::move(job));
            awaited(done, "the agents to finish their jobs");
        }
    }
    void stop() { m_Agents.stop(); }

private:
    qo::core::Agents m_Agents;

public:
    const qo::core::ResourcesBinder application{m_Agents.getOrCreate("application")};
    const qo::core::ResourcesBinder provider{m_Agents.getOrCreate("provider")};
};

using Strings = std::vector<std::string>;
