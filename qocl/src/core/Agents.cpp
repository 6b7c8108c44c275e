#include "exec/AgentProvider.h"

#include <qo/core/Agents.h>

#include <algorithm>

namespace qo::core {

Agents::~Agents() {
    stop();
}

Agent Agents::getOrCreate(const std::string& name, std::chrono::milliseconds /*watchdogTimeout*/,
                          std::uint16_t threadCount) {
    const std::lock_guard<std::mutex> lock(m_Mutex);
    std::shared_ptr<exec::AgentProvider>& agent = m_Agents[name];
    if (!agent) {
        agent = std::make_shared<exec::AgentProvider>(std::max<std::size_t>(threadCount, 1));
        if (m_State == State::Started || m_State == State::Open) {
            agent->start(name);
        }
        if (m_State == State::Open) {
            agent->openStartGate();
        }
    }
    return Agent(agent);
}

bool Agents::start() {
    const std::lock_guard<std::mutex> lock(m_Mutex);
    if (m_State != State::Created) {
        return false;
    }
    m_State = State::Started;
    bool allStarted = true;
    for (const auto& [name, agent] : m_Agents) {
        allStarted &= agent->start(name);
    }
    return allStarted;
}

void Agents::openStartGate() {
    const std::lock_guard<std::mutex> lock(m_Mutex);
    if (m_State != State::Started) {
        return;
    }
    m_State = State::Open;
    for (const auto& [name, agent] : m_Agents) {
        agent->openStartGate();
    }
}

void Agents::stop() {
    {
        const std::lock_guard<std::mutex> lock(m_Mutex);
        m_State = State::Stopped;
    }
    const std::vector<Entry> agents = entries();
    for (const auto& [name, agent] : agents) {
        agent->stop();
    }
    for (const auto& [name, agent] : agents) {
        agent->join();
    }
}

std::vector<Agents::Entry> Agents::entries() const {
    const std::lock_guard<std::mutex> lock(m_Mutex);
    return {m_Agents.begin(), m_Agents.end()};
}

}  // namespace qo::core
