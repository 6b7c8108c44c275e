#pragma once

#include <qo/comm/Call.h>
#include <qo/comm/DynamicProxy.h>
#include <qo/comm/InterfaceType.h>
#include <qo/comm/Subscription.h>

#include <atomic>
#include <cstddef>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

namespace qo::iface::adaptor::fcallcpp {

/// The functions of an implementation, for code that doesn't know its type. The tables are in the order of the
/// interface's.
struct FacadeType {
    struct Operation {
        void (*call)(void* implementation, const void* argument, void* context);
    };
    struct Attribute {
        void (*subscribe)(void* implementation);
        void (*unsubscribe)(void* implementation);
    };

    const Operation* operations;
    const Attribute* attributes;
    void (*addListener)(void* implementation, void* listener);
    void (*removeListener)(void* implementation, void* listener);
};

/// Serves an interface by calling an implementation in this process.
///
/// The facade is open while an implementation is attached and reports itself available. While it is closed, every call
/// is released and every subscription ended at once. A facade without a FacadeType never gets an implementation.
///
/// Calls and subscriptions reach the implementation on the facade's agent, one at a time; the implementation answers
/// and publishes on any thread, also from inside a call.
class Facade : public comm::IService, public std::enable_shared_from_this<Facade> {
public:
    Facade(const comm::InterfaceType& interface, const FacadeType* type, const core::ResourcesBinder& resources);
    Facade(const Facade&) = delete;
    Facade& operator=(const Facade&) = delete;
    virtual ~Facade() = default;

    comm::DynamicProxy proxy() { return m_ProxyMaster.proxyTo(shared_from_this()); }

    void call(comm::Call call) override;
    void signIn(comm::Registration registration) override;
    void signOut(const comm::SubscriptionLink& link) override;

protected:
    /// Attaches an implementation; false when there is one already. Null detaches it: its subscriptions are ended,
    /// while the calls that it still holds may be answered later.
    bool attach(void* implementation, void* listener);

    /// What the implementation reports. Ignored while none is attached.
    void setAvailable(bool available);

    /// Takes the call that the implementation got with this context. Logs an error and returns an empty call if the
    /// context is unknown, used up, or belongs to another operation.
    [[nodiscard]] comm::Call take(std::size_t operation, void* context);
    void publish(std::size_t attribute, const core::RefCountedPtr<const comm::Value>& value);
    /// Logs an error and returns null if there is no memory.
    core::RefCountedPtr<comm::Value> makeValue(std::size_t attribute) const;

private:
    struct AttributeState {
        std::mutex mutex;  // guards the registrations; never held while the implementation is called
        comm::Registrations registrations;
    };

    bool isOpen() const { return m_Implementation && m_Available; }
    void* keep(comm::Call call);
    bool isUnused(AttributeState& state) const;
    void setListening(bool isListening);
    void closeAll();

    const comm::InterfaceType& m_Interface;
    const FacadeType* const m_Type;
    core::memory::Model* const m_Model;  // outlives its blocks, this facade among them
    comm::ProxyMaster m_ProxyMaster;

    // Held while the implementation is called, attached or detached. Guards writes to the pointer.
    std::mutex m_Mutex;
    std::atomic<void*> m_Implementation{nullptr};

    std::mutex m_AvailabilityMutex;  // guards writes to the two below, and keeps the proxy master in step with them
    bool m_IsListening = false;      // from addListener until removeListener has returned
    std::atomic<bool> m_Available{false};

    std::vector<AttributeState> m_Attributes;

    std::mutex m_CallsMutex;                        // guards the calls
    std::unordered_map<void*, comm::Call> m_Calls;  // what the implementation has yet to answer, by context
};

}  // namespace qo::iface::adaptor::fcallcpp
