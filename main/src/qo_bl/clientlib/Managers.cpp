/*
 * Defines the managers that connect each interface to callers in this process and to peers over
 * JSON, and registers a factory for each by name. They meet through Conjunctions: publish() puts
 * in a proxy or the communication task, desires() names what a manager needs, and assign() picks
 * it out of the wired set. A call from the application thus runs from its slot's wiring to a proxy
 * that a JSON facade or an in-process facade has published under the interface's identity. The
 * factories refer to the interface tables, which have to outlive them.
 */
#include "Managers.h"

#include "Interfaces.h"

#include <qo/app/deploy/Deploy.h>
#include <qo/app/manager/Common.h>
#include <qo/app/manager/ManagerFactories.h>
#include <qo/base/config/Configuration.h>
#include <qo/base/log/Context.h>
#include <qo/core/Allocator.h>
#include <qo/iface/adaptor/jsonws/Facade.h>
#include <qo/iface/adaptor/jsonws/JsonWsCommunicationTask.h>
#include <qo/iface/adaptor/jsonws/Provider.h>

#include <memory>
#include <new>
#include <string>
#include <utility>

namespace qo::sdk {

namespace {

using app::manager::Common;
using app::manager::Conjunctions;
using app::manager::Desires;
using app::manager::ManagerFactories;
using core::ResourcesBinder;
using iface::adaptor::jsonws::JsonWsCommunicationTask;
namespace fcallcpp = iface::adaptor::fcallcpp;
namespace jsonws = iface::adaptor::jsonws;

constexpr char defaultComponent[] = "DuvodarUD";

/// Whatever the callable makes, or nothing when there is no memory for it.
template <class Callable>
auto orNothing(Callable make) -> decltype(make()) {
    try {
        return make();
    } catch (const std::bad_alloc&) {
        // For the facades made here this is a null pointer, which their managers test before use.
        // Other exceptions pass through.
        return {};
    }
}

/// The log knows these managers by the adaptor that they belong to.
void warnOfFailedAssign(const char* manager, const char* interface) {
    base::log::Context(manager, base::log::flag::standardMask, interface).warn("assign failed");
}

/// Owns the task that connects this process with its peers.
class JsonWsCommunication final : public Common {
public:
    using Common::Common;

    void publish(Conjunctions& published) override {
        const auto settings = base::config::Configuration::getSection("interface");
        // Made here and not in the constructor, so boot() and finish() may only be called after
        // publish().
        m_Task = JsonWsCommunicationTask::create(getResources());
        // Port 0 in the settings turns the server off, while a missing entry means 22529. Clients
        // for the remotes are added in either case.
        if (const std::uint16_t port = settings.getUInt16("json_port", 22529); port != 0) {
            m_Task->addWebsocketServer(port);
        }
        const auto remotes = settings.getValue("json_remotes");
        for (const auto& url : remotes) {
            m_Task->addWebsocketClient(url);
        }
        published.addPointer(m_Task);
    }
    void boot() override { m_Task->boot(); }
    void finish() override { m_Task->finish(); }

private:
    std::shared_ptr<JsonWsCommunicationTask> m_Task;
};

/// Offers an interface that a peer serves.
class JsonWsFacade final : public Common {
public:
    // The facade is made this early because publish() needs its proxy. If memory runs out it stays
    // null: publish() then offers nothing and assign() returns false.
    JsonWsFacade(const ClientInterface& interface, const ResourcesBinder& resources)
        : Common(resources),
          m_Interface(interface),
          m_Facade(orNothing(
              [&] { return jsonws::Facade::create(resources.model, interface.json, component(interface)); })) {}

    void publish(Conjunctions& published) override {
        if (m_Facade) {
            published.addProxy(m_Interface.identity, m_Facade->proxy());
        }
    }
    void desires(Desires& desires) override { desires.addPointer<JsonWsCommunicationTask>(); }
    bool assign(const Conjunctions& wired) override {
        const auto task = wired.getPointer<JsonWsCommunicationTask>();
        // A missing task counts as a failure here, whereas JsonWsProvider returns true without
        // one.
        if (!task || !m_Facade) {
            return false;
        }
        task->registerFacade(m_Facade);
        return true;
    }

private:
    static std::string component(const ClientInterface& interface) {
        // For the interface "Lifecycle" the key is "json_facade_BLLifecycle_target"; without such
        // an entry the default component is used.
        const auto key = std::string("json_facade_BL") + interface.name + "_target";
        return base::config::Configuration::getSection("interface").getString(key, defaultComponent);
    }

    const ClientInterface& m_Interface;
    const std::shared_ptr<jsonws::Facade> m_Facade;
};

/// Serves an interface of the application to the peers.
class JsonWsProvider final : public Common {
public:
    JsonWsProvider(const ExtInterface& interface, const ResourcesBinder& resources)
        : Common(resources),
          m_Interface(interface) {}

    void desires(Desires& desires) override {
        desires.addPointer<JsonWsCommunicationTask>();
        desires.addProxy(m_Interface.identity);
    }
    // Returns true in every case. A missing task is passed over silently, a missing proxy with a
    // warning, and in both cases no provider is registered.
    bool assign(const Conjunctions& wired) override {
        const auto task = wired.getPointer<JsonWsCommunicationTask>();
        if (!task) {
            return true;
        }
        const auto proxy = wired.getProxy(m_Interface.identity);
        if (!proxy) {
            warnOfFailedAssign("qo::iface::adaptor::jsonws::JsonWsProvider", m_Interface.name);
            return true;
        }
        // The manager keeps no pointer to the provider, only hands it to the task.
        task->registerProvider(jsonws::Provider::create(task, m_Interface.json, *proxy, defaultComponent));
        return true;
    }

private:
    const ExtInterface& m_Interface;
};

/// Gives an interface to users in this process. For the application's getters, that is a slot; an interface that the
/// application implements has no getter, and only its wiring is checked.
class FCallCppProvider final : public Common {
public:
    FCallCppProvider(const char* name, const std::type_info& identity, ClientSlot* slot,
                     const ResourcesBinder& resources)
        : Common(resources),
          m_Name(name),
          m_Identity(identity),
          m_Slot(slot) {}

    void desires(Desires& desires) override { desires.addProxy(m_Identity); }
    bool assign(const Conjunctions& wired) override {
        const auto proxy = wired.getProxy(m_Identity);
        if (!proxy) {
            warnOfFailedAssign("qo::iface::adaptor::fcallcpp::FCallCppProvider", m_Name);
        }
        // A missing proxy has only been logged, and the wiring gets a default-constructed one
        // instead. A slot that takes this wiring makes client objects from it rather than
        // returning null. Storing it before the offer also releases the wiring of an earlier
        // assign(), which would otherwise still occupy the slot.
        m_Wiring = std::make_shared<const ClientSlot::Wiring>(
            ClientSlot::Wiring{proxy.value_or(comm::DynamicProxy()), getResources()});
        if (m_Slot) {
            m_Slot->offer(m_Wiring);
        }
        return true;
    }

private:
    const char* const m_Name;
    const std::type_info& m_Identity;
    ClientSlot* const m_Slot;
    // Owns the wiring, to which the slot has only a weak pointer: when this manager goes, the slot
    // becomes free for the next deployment.
    std::shared_ptr<const ClientSlot::Wiring> m_Wiring;
};

/// Offers an interface that is implemented in this process: the application's implementation of an ext interface, or
/// none at all, and then nothing ever becomes available.
class FCallCppFacade final : public Common {
public:
    // The facade may be null, when there was no memory for it, and so may the slot, when the
    // application has no implementation to give. The two are tested separately.
    FCallCppFacade(const std::type_info& identity, std::shared_ptr<fcallcpp::Facade> facade, IImplementationSlot* slot,
                   const ResourcesBinder& resources)
        : Common(resources),
          m_Identity(identity),
          m_Facade(std::move(facade)),
          m_Slot(slot) {}
    // The body runs before the members are destroyed, so the facade still exists while the slot
    // compares its address and takes the implementation away. If the slot belongs to another
    // facade, detach() changes nothing.
    ~FCallCppFacade() override {
        if (m_Facade && m_Slot) {
            m_Slot->detach(*m_Facade);
        }
    }

    void publish(Conjunctions& published) override {
        if (!m_Facade) {
            return;
        }
        published.addProxy(m_Identity, m_Facade->proxy());
        // The application may have set its implementation before this deployment began, and
        // attach() catches up on that. A later set() reaches the facade through the slot.
        if (m_Slot) {
            m_Slot->attach(*m_Facade);
        }
    }

private:
    const std::type_info& m_Identity;
    const std::shared_ptr<fcallcpp::Facade> m_Facade;
    IImplementationSlot* const m_Slot;
};

/// Registers one manager an interface, made by the callable from the interface and the resources.
template <class Interface, class Make>
void add(const char* kind, const Interface& interface, Make make) {
    // The factory is kept after this function returns and captures the interface by reference, so
    // the argument has to be an element of the lasting tables, never a local copy. The name joins
    // both parts: "FCallCppFacadeSDK" and "Lifecycle" would give "FCallCppFacadeSDKLifecycle".
    ManagerFactories::add({std::string(kind) + interface.name, [&interface, make](const ResourcesBinder& resources) {
                               return std::shared_ptr<Common>(make(interface, resources));
                           }});
}

// The two loops mirror each other. For an ext interface the SDK side has the facade with the slot,
// and the BL side a provider without one; for a client interface the SDK side has the provider
// with the slot.
void addFunctionCallManagers() {
    for (const auto& interface : extInterfaces()) {
        add("FCallCppFacadeSDK", interface, [](const ExtInterface& ext, const ResourcesBinder& resources) {
            // Running out of memory costs only the facade: the manager is still made, but
            // publishes nothing.
            auto facade = orNothing([&] { return ext.slot.createFacade(resources); });
            return std::make_shared<FCallCppFacade>(ext.identity, std::move(facade), &ext.slot, resources);
        });
        add("FCallCppProviderBL", interface, [](const ExtInterface& ext, const ResourcesBinder& resources) {
            return std::make_shared<FCallCppProvider>(ext.name, ext.identity, nullptr, resources);
        });
    }
    for (const auto& interface : clientInterfaces()) {
        add("FCallCppProviderSDK", interface, [](const ClientInterface& client, const ResourcesBinder& resources) {
            return std::make_shared<FCallCppProvider>(client.name, client.identity, &client.slot, resources);
        });
        add("FCallCppFacadeBL", interface, [](const ClientInterface& client, const ResourcesBinder& resources) {
            auto facade = orNothing([&] {
                return core::makeShared<fcallcpp::Facade>(resources.model, client.json.interface, nullptr, resources);
            });
            return std::make_shared<FCallCppFacade>(client.identity, std::move(facade), nullptr, resources);
        });
    }
}

// The direction is opposite to that of the slots: what the application implements is served to
// peers by a provider, and what it calls is fetched from a peer by a facade.
void addJsonManagers() {
    for (const auto& interface : extInterfaces()) {
        add("JsonWsProviderBL", interface, [](const ExtInterface& ext, const ResourcesBinder& resources) {
            return std::make_shared<JsonWsProvider>(ext, resources);
        });
    }
    for (const auto& interface : clientInterfaces()) {
        // Publishes under the same identity as this interface's FCallCppFacadeBL, so the proxy of
        // either one meets the desire of FCallCppProviderSDK.
        add("JsonWsFacadeBL", interface, [](const ClientInterface& client, const ResourcesBinder& resources) {
            return std::make_shared<JsonWsFacade>(client, resources);
        });
    }
    // One for all interfaces, hence the name without a suffix: the JSON managers above all ask for
    // the single task that it publishes.
    ManagerFactories::add({"JsonWsCommunication", [](const ResourcesBinder& resources) {
                               return std::make_shared<JsonWsCommunication>(resources);
                           }});
}

}  // namespace

void registerManagers() {
    // The initialisation of a local static runs once, even with concurrent callers, who wait for
    // it to finish. Repeated calls therefore register no factory twice.
    static const bool once = [] {
        addFunctionCallManagers();
        addJsonManagers();
        app::deploy::registerBuiltinManagers();
        return true;
    }();
    static_cast<void>(once);
}

}  // namespace qo::sdk
