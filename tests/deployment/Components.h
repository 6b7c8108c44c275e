/*
 * Provides manager types for deployment tests and records what happens to their components as one
 * story. A test fills in a Behaviour by type name before the deployment creates its components.
 * The factories are registered once per process, while a static pointer leads each new component
 * to the Components object of the running test. Components append events such as "A booted" from
 * their agents' threads, so the story is guarded by a mutex.
 */
#pragma once

#include <qo/app/deploy/Deploy.h>
#include <qo/app/manager/Common.h>
#include <qo/app/manager/ManagerFactories.h>

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

/// What a component of a test does, besides telling its story. Hooks that are left empty do nothing.
struct Behaviour {
    std::function<void(qo::app::manager::Conjunctions&)> publish;
    std::function<void(qo::app::manager::Desires&)> desires;
    std::function<bool(const qo::app::manager::Conjunctions&)> assign;
    std::function<void()> boot;
    std::function<bool()> isDrained;
};

/// The manager types "A", "B" and "C", which behave as the running test says, and "Alone", which has no agent.
class Components {
public:
    // Only one object may live at a time, since a second one would take over the pointer and clear
    // it at its end.
    Components() { s_Current = this; }
    ~Components() { s_Current = nullptr; }

    // Creates an empty Behaviour on first use. The map has no lock and components copy their
    // entry, so hooks have to be set before the deployment starts.
    Behaviour& operator[](const std::string& name) { return m_Behaviours[name]; }

    void tell(const std::string& event) {
        const std::lock_guard lock(m_Mutex);
        m_Story.push_back(event);
    }
    std::vector<std::string> story() const {
        const std::lock_guard lock(m_Mutex);
        return m_Story;
    }

    static void registerOnce() {
        using qo::app::manager::ManagerFactories;
        // The initialiser of a local static runs once, even if threads compete, so the types
        // aren't added again by each test.
        static const bool once = [] {
            for (const char* name : {"A", "B", "C"}) {
                // Looks up nothing about the test yet; the component does that when it is
                // constructed, so one factory serves test after test.
                ManagerFactories::add({name, [name](const qo::core::ResourcesBinder& resources) {
                                           return std::make_shared<Component>(name, resources);
                                       }});
            }
            ManagerFactories::add({"Alone",
                                   [](const qo::core::ResourcesBinder& resources) {
                                       return std::make_shared<Component>("Alone", resources);
                                   },
                                   true});
            qo::app::deploy::registerBuiltinManagers();
            return true;
        }();
        static_cast<void>(once);
    }

private:
    class Component final : public qo::app::manager::Common, public qo::app::manager::ISavePersistency {
    public:
        // Copies the hooks, so later changes to the map don't reach this component. A Components
        // object must exist by now.
        Component(std::string name, const qo::core::ResourcesBinder& resources)
            : Common(resources),
              m_Name(std::move(name)),
              m_Behaviour((*s_Current)[m_Name]) {}
        // Still writes to the story, so the Components object has to outlive every component.
        ~Component() override { tell("deleted"); }

        void publish(qo::app::manager::Conjunctions& published) override {
            if (m_Behaviour.publish) {
                m_Behaviour.publish(published);
            }
        }
        void desires(qo::app::manager::Desires& desires) override {
            if (m_Behaviour.desires) {
                m_Behaviour.desires(desires);
            }
        }
        bool assign(const qo::app::manager::Conjunctions& wired) override {
            // Without a hook the wiring is accepted.
            return !m_Behaviour.assign || m_Behaviour.assign(wired);
        }
        void boot() override {
            // Told before the hook runs, so the story shows the boot even while the hook blocks.
            tell("booted");
            if (m_Behaviour.boot) {
                m_Behaviour.boot();
            }
        }
        void savePersistency() override { tell("saved"); }
        void finish() override { tell("finished"); }
        // Without a hook the component counts as drained at once, so a stop doesn't wait for it.
        bool isDrained() override { return !m_Behaviour.isDrained || m_Behaviour.isDrained(); }

    private:
        void tell(const std::string& event) { s_Current->tell(m_Name + " " + event); }

        const std::string m_Name;
        const Behaviour m_Behaviour;
    };

    static inline Components* s_Current = nullptr;  // the running test's

    std::map<std::string, Behaviour> m_Behaviours;
    mutable std::mutex m_Mutex;  // guards the story
    std::vector<std::string> m_Story;
};
