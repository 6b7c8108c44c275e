#pragma once

#include <qo/app/manager/Conjunctions.h>
#include <qo/core/Agent.h>

#include <utility>

namespace qo::app::manager {

/// Base of every component that a deployment creates from its deploy script.
///
/// The deployer calls, in this order: publish() of all components; desires() and assign() of each one; boot(); at the
/// end ISavePersistency::savePersistency(), finish() and isDrained(), and then it deletes the component. boot(),
/// finish() and savePersistency() run on the component's agent, the others, construction and destruction on the
/// thread that starts or stops the deployment. Jobs that the agent was given before the deployment runs wait until all
/// components are wired, and none is left when a component is deleted.
///
/// A component that is to be called or to receive answers itself also derives from std::enable_shared_from_this: its
/// deployer owns it by a std::shared_ptr.
class Common {
public:
    /// Components that run without an agent have an empty one; their boot() and finish() are never called.
    explicit Common(core::Agent agent = {}) : m_Agent(std::move(agent)) {}
    Common(const Common&) = delete;
    Common& operator=(const Common&) = delete;
    virtual ~Common() = default;

    /// Adds what other components can use.
    virtual void publish(Conjunctions& /*published*/) {}

    /// Adds what this component needs.
    virtual void desires(Desires& /*desires*/) {}

    /// Takes what was found of that. False when the component can't do without what is missing: the start then fails.
    virtual bool assign(const Conjunctions& /*wired*/) { return true; }

    virtual void boot() {}

    /// Ends the component's work. It may take longer than this call: the deployer waits until isDrained() says that
    /// nothing is left of it, and asks again every millisecond.
    virtual void finish() {}
    virtual bool isDrained() { return true; }

    const core::Agent& getAgent() const { return m_Agent; }

private:
    const core::Agent m_Agent;
};

/// What a component also is that has something to save when the deployment ends, or when somebody asks for it.
class ISavePersistency {
public:
    /// On the component's agent.
    virtual void savePersistency() = 0;

protected:
    ~ISavePersistency() = default;
};

}  // namespace qo::app::manager
