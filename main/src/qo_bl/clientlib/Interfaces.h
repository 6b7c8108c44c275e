#pragma once

#include <qo/base/log/Context.h>
#include <qo/comm/DynamicProxy.h>
#include <qo/core/ResourcesBinder.h>
#include <qo/iface/adaptor/fcallcpp/CallbackScope.h>
#include <qo/iface/adaptor/fcallcpp/Facade.h>
#include <qo/iface/adaptor/fcallcpp/ImplementationFacade.h>
#include <qo/iface/adaptor/jsonws/CalledInterface.h>
#include <qo/iface/adaptor/jsonws/ServedInterface.h>
#include <qo/sdk/DuvodarUD.h>

#include <memory>
#include <mutex>
#include <optional>
#include <typeinfo>
#include <utility>
#include <vector>

// Where the SDK object's getters and setters meet the running deployment. Each interface has one slot that lives as
// long as the process; the managers fill it while a deployment runs. Slots may be used from any thread.
namespace qo::sdk {

/// The slot of an interface that the application calls: what its new client objects are built on.
class ClientSlot {
public:
    struct Wiring {
        comm::DynamicProxy proxy;
        core::ResourcesBinder resources;
    };

    /// Serves the getter from now on, for as long as somebody holds the wiring. The first one that lives has the slot.
    void offer(const std::shared_ptr<const Wiring>& wiring);

    /// A new client object, or null while nothing is deployed.
    template <class Sdk>
    Sdk* open(Sdk* (*create)(const comm::DynamicProxy&, const core::ResourcesBinder&)) {
        const auto wiring = copyWiring();
        return wiring ? create(wiring->proxy, wiring->resources) : nullptr;
    }

private:
    /// Whoever held the original itself would keep the slot from the next deployment.
    std::optional<Wiring> copyWiring();

    std::mutex m_Mutex;  // guards the wiring
    std::weak_ptr<const Wiring> m_Wiring;
};

/// The slot of an interface that the application implements, as the managers see it.
class IImplementationSlot {
public:
    /// A new facade. The first one that lives gets the application's implementation.
    virtual std::shared_ptr<iface::adaptor::fcallcpp::Facade> createFacade(const core::ResourcesBinder& resources) = 0;

    /// Attaches what the application has handed over so far, if the facade is the one to get it.
    virtual void attach(const iface::adaptor::fcallcpp::Facade& facade) = 0;

    /// Detaches it again, before the facade is given up.
    virtual void detach(const iface::adaptor::fcallcpp::Facade& facade) = 0;

protected:
    ~IImplementationSlot() = default;
};

template <class Sdk>
class ImplementationSlot final : public IImplementationSlot {
public:
    using Facade = iface::adaptor::fcallcpp::ImplementationFacade<Sdk>;

    ImplementationSlot(const comm::InterfaceType& interface,
                       std::shared_ptr<Facade> (*create)(const core::ResourcesBinder&))
        : m_Interface(interface),
          m_Create(create) {}

    /// The application's setter. Keeps the implementation for later deployments, too; null takes it back. False if it
    /// is called from inside the implementation, which holds the locks.
    bool set(Sdk* implementation) {
        if (iface::adaptor::fcallcpp::CallbackScope::isInImplementationOf(m_Interface)) {
            logError(
                "setting the implementation of %s from inside its own function was ignored, because it would deadlock");
            return false;
        }
        const std::lock_guard lock(m_Mutex);
        const bool isNew = std::exchange(m_Implementation, implementation) != implementation;
        const auto facade = m_Facade.lock();
        if (facade && !facade->setListener(implementation) && isNew) {
            logError("%s has an implementation already, which stays until it is taken back with null, or until stop");
        }
        return true;
    }

    std::shared_ptr<iface::adaptor::fcallcpp::Facade> createFacade(const core::ResourcesBinder& resources) override {
        auto facade = m_Create(resources);
        const std::lock_guard lock(m_Mutex);
        if (m_Facade.expired()) {
            m_Facade = facade;
        }
        return facade;
    }

    void attach(const iface::adaptor::fcallcpp::Facade& facade) override {
        const std::lock_guard lock(m_Mutex);
        const auto instance = m_Facade.lock();
        if (m_Implementation && instance.get() == &facade) {
            instance->setListener(m_Implementation);
        }
    }

    void detach(const iface::adaptor::fcallcpp::Facade& facade) override {
        const std::lock_guard lock(m_Mutex);
        const auto instance = m_Facade.lock();
        if (instance.get() == &facade) {
            instance->setListener(nullptr);
            m_Facade.reset();
        }
    }

private:
    void logError(const char* format) const {
        base::log::ContextStandard(typeid(DuvodarUDImpl)).error(format, m_Interface.name);
    }

    const comm::InterfaceType& m_Interface;
    std::shared_ptr<Facade> (*const m_Create)(const core::ResourcesBinder&);

    // Guards the two below, and is held while an implementation is attached or detached: when the setter has returned,
    // no starting or stopping deployment holds the one that was taken back.
    std::mutex m_Mutex;
    std::weak_ptr<Facade> m_Facade;
    Sdk* m_Implementation = nullptr;  // the application's, which keeps it until it takes it back
};

/// An interface that the business logic serves and the application calls.
struct ClientInterface {
    const char* name;                // "Lifecycle": the names of its managers end in it
    const std::type_info& identity;  // by which the wiring knows it
    const iface::adaptor::jsonws::CalledInterface& json;
    ClientSlot& slot;
};

/// An interface that the application implements and the business logic calls.
struct ExtInterface {
    const char* name;
    const std::type_info& identity;
    const iface::adaptor::jsonws::ServedInterface& json;
    IImplementationSlot& slot;
};

/// All interfaces, in the order of the catalogue.
const std::vector<ClientInterface>& clientInterfaces();
const std::vector<ExtInterface>& extInterfaces();

}  // namespace qo::sdk
