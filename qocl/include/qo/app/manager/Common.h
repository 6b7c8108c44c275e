#pragma once

#include <qo/app/manager/Conjunctions.h>
#include <qo/core/ResourcesBinder.h>

#include <atomic>
#include <cstdint>
#include <string>
#include <utility>

namespace qo::app::manager {

/// Base of every component that a deployment creates from its deploy script.
///
/// The deployer calls, in this order: publish() of all components; desires() and assign() of each one; boot(); at the
/// end ISavePersistency::savePersistency(), finish() and isDrained(), and then it deletes the component. boot(),
/// finish() and savePersistency() run on the component's agent, the others, construction and destruction on the
/// thread that starts or stops the deployment. Jobs posted during the wiring wait until all
/// components are wired. All agents have stopped before a component is deleted. External agents are the exception:
/// see Deploy::setExternalAgentSource().
///
/// The deployer owns components by std::shared_ptr. Also derive from std::enable_shared_from_this to serve or to make
/// calls.
class Common {
public:
    /// Pass the resources that the factory was given. Components that run without an agent have an empty one; their
    /// boot() and finish() are never called.
    explicit Common(core::ResourcesBinder resources = {}) : m_Resources(std::move(resources)) {}
    Common(const Common&) = delete;
    Common& operator=(const Common&) = delete;
    virtual ~Common() = default;

    /// Adds what other components can use.
    virtual void publish(Conjunctions& /*published*/) {}

    /// Adds what this component needs.
    virtual void desires(Desires& /*desires*/) {}

    /// Receives what was found for the desires. Return false if something essential is missing: the start then fails.
    virtual bool assign(const Conjunctions& /*wired*/) { return true; }

    virtual void boot() {}

    /// Begins to end the component's work. The deployer then asks isDrained() every millisecond, from the thread that
    /// stops, until it returns true.
    virtual void finish() {}
    virtual bool isDrained() { return true; }

    const core::Agent& getAgent() const { return m_Resources.agent; }
    const core::ResourcesBinder& getResources() const { return m_Resources; }

    /// For the deployer. call_finish() runs finish() and then marks the component as finished. markFinished() only
    /// marks it, and ends the process if the component has an agent.
    void call_finish();
    void markFinished();
    bool isFinished() const { return m_IsFinished; }

    /// Waits until the component is finished and drained, or the time is over. Warns once a second under the name, or
    /// the calling thread's if that is empty. Don't call it on the component's agent.
    void call_drain(std::string name, std::uint32_t timeoutMilliseconds);

private:
    const core::ResourcesBinder m_Resources;
    std::atomic<bool> m_IsFinished{false};
};

/// A second base for components that have state to save, at the end of the deployment or on request.
class ISavePersistency {
public:
    /// Called on the component's agent.
    virtual void savePersistency() = 0;

protected:
    ~ISavePersistency() = default;
};

}  // namespace qo::app::manager
