#pragma once

#include <qo/core/Agent.h>

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace qo::core {

/// The named agents of one deployment: made when first asked for, started together, released together at the start
/// gate, so that no component runs before all are wired, and stopped together.
///
///     Agents agents;
///     const Agent routing = agents.getOrCreate("Routing");
///     agents.start();          // jobs are accepted
///     agents.openStartGate();  // and run
///     agents.stop();           // what was accepted has run
///
/// A registry lives once: what is asked for after stop() never runs. Any thread may call getOrCreate(); the other calls
/// belong to the registry's owner.
class Agents {
public:
    Agents() = default;
    Agents(const Agents&) = delete;
    Agents& operator=(const Agents&) = delete;
    ~Agents();

    /// The agent of this name. When it is new, it gets the time-out and the threads, and catches up with the others:
    /// started if they are, released if they are.
    Agent getOrCreate(const std::string& name, std::chrono::milliseconds watchdogTimeout = {},
                      std::uint16_t threadCount = 1);

    /// False when an agent couldn't start; the others have.
    bool start();
    void openStartGate();

    /// Waits for what the agents have accepted. Agents that were never released discard it instead.
    void stop();

private:
    enum class State { Created, Started, Open, Stopped };
    using Entry = std::pair<std::string, std::shared_ptr<exec::AgentProvider>>;

    std::vector<Entry> entries() const;

    mutable std::mutex m_Mutex;  // guards what follows; never held while an agent is stopped or joined
    State m_State = State::Created;
    std::map<std::string, std::shared_ptr<exec::AgentProvider>> m_Agents;
};

}  // namespace qo::core
