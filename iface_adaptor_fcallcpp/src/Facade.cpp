/*
 * Passes calls and subscriptions to the attached implementation and brings its answers and values
 * back. A call waits in a map under a number that the implementation gets as its context, and take
 * finds it again by that number. The first registration for an attribute subscribes at the
 * implementation, and publish hands values to all registrations. Calls, sign-ins, sign-outs and
 * attach hold m_Mutex, while answers, values and availability reports do without it, so the
 * implementation can make them from inside a call.
 */
#include <qo/base/log/Context.h>
#include <qo/iface/adaptor/fcallcpp/CallbackScope.h>
#include <qo/iface/adaptor/fcallcpp/Facade.h>

#include <cstdint>
#include <utility>

namespace qo::iface::adaptor::fcallcpp {
namespace {

/// One count for the process: an implementation outlives facades, and may still hold contexts of an earlier one.
std::atomic<std::uintptr_t> lastContext{0};

// Not a member, so that the generated facades don't depend on Context.h.
base::log::ContextStandard logOf(const comm::InterfaceType& interface) {
    return base::log::ContextStandard(typeid(Facade), interface.name);
}

}  // namespace

// The attributes get their final number here: their states contain a mutex, so the vector could
// not move them to grow.
Facade::Facade(const comm::InterfaceType& interface, const FacadeType* type, const core::ResourcesBinder& resources)
    : m_Interface(interface),
      m_Type(type),
      m_Model(resources.model),
      m_ProxyMaster(resources.agent),
      m_Attributes(interface.attributeCount) {}

void Facade::call(comm::Call call) {
    const std::lock_guard lock(m_Mutex);
    if (!isOpen()) {
        return;
    }
    const auto& operation = m_Type->operations[m_Interface.indexOf(call.operation())];
    const auto records = call.records();  // the argument is read until the implementation returns
    // Fetched in a statement of its own, because the order in which function arguments are
    // evaluated is open and keep moves the call away.
    const void* const argument = call.argument();
    const CallbackScope scope(&m_Interface);
    // The call is in the map before the implementation runs, so an answer from inside the function
    // already finds it.
    operation.call(m_Implementation, argument, keep(std::move(call)));
}

void Facade::signIn(comm::Registration registration) {
    const std::lock_guard lock(m_Mutex);
    if (!isOpen()) {
        return;
    }
    const std::size_t index = m_Interface.indexOf(registration.attribute());
    auto& state = m_Attributes[index];
    bool first = false;
    {
        const std::lock_guard stateLock(state.mutex);
        first = state.registrations.empty();
        state.registrations.add(std::move(registration));
        if (!m_Available) {  // reported since the test above: whoever ended the others didn't see this one
            state.registrations.endAll();
        }
    }
    // Tested again without the state's lock, since a report on another thread may have ended the
    // registrations meanwhile. The implementation may publish from inside subscribe, which needs
    // that lock.
    if (first && isOpen() && !isUnused(state)) {
        const CallbackScope scope(&m_Interface);
        m_Type->attributes[index].subscribe(m_Implementation);
    }
}

void Facade::signOut(const comm::SubscriptionLink& link) {
    const std::size_t index = m_Interface.indexOf(link.attribute());
    auto& state = m_Attributes[index];
    {
        const std::lock_guard stateLock(state.mutex);
        state.registrations.remove(link);
    }
    const std::lock_guard lock(m_Mutex);
    if (isOpen() && isUnused(state)) {
        const CallbackScope scope(&m_Interface);
        m_Type->attributes[index].unsubscribe(m_Implementation);
    }
}

bool Facade::attach(void* implementation, void* listener) {
    const std::lock_guard lock(m_Mutex);
    const CallbackScope scope(&m_Interface);
    if (implementation) {
        if (m_Implementation) {
            return false;
        }
        m_Implementation = implementation;
        // Comes before addListener, because the implementation may report itself available from
        // inside it, and setAvailable would ignore that.
        setListening(true);
        m_Type->addListener(implementation, listener);
        return true;
    }
    if (m_Implementation) {
        m_Type->removeListener(m_Implementation, listener);
        setListening(false);
        // Comes while the pointer is still set, as closeAll needs it to unsubscribe.
        setAvailable(false);
        m_Implementation = nullptr;
    }
    return true;
}

void Facade::setListening(bool isListening) {
    const std::lock_guard lock(m_AvailabilityMutex);
    m_IsListening = isListening;
}

void Facade::setAvailable(bool available) {
    std::unique_lock lock(m_AvailabilityMutex);
    // Cleared before closeAll looks at the registrations: a signIn at the same time either adds
    // its own early enough to be ended there, or sees the flag and ends it itself.
    m_Available = available && m_IsListening;
    if (!available) {
        // closeAll calls the implementation, which may report its availability from there and
        // needs this mutex.
        lock.unlock();
        closeAll();
        lock.lock();
        // Even if it is back by now: its users learn of both, and subscribe again.
        m_ProxyMaster.setAvailable(false);
    }
    m_ProxyMaster.setAvailable(m_Available);
}

comm::Call Facade::take(std::size_t operation, void* context) {
    const std::lock_guard lock(m_CallsMutex);
    const auto entry = m_Calls.find(context);
    if (entry == m_Calls.end()) {
        logOf(m_Interface).error("the implementation used an unknown context, or one that it had already answered");
        return {};
    }
    // Operations are told apart by their address in the interface's table. On a mismatch the call
    // stays in the map, so the right answer can still follow.
    if (&entry->second.operation() != &m_Interface.operations[operation]) {
        logOf(m_Interface)
            .error("the implementation answered %s with the context of a call of %s: the answer was ignored",
                   m_Interface.operations[operation].name, entry->second.operation().name);
        return {};
    }
    auto call = std::move(entry->second);
    m_Calls.erase(entry);
    return call;
}

void Facade::publish(std::size_t attribute, const core::RefCountedPtr<const comm::Value>& value) {
    auto& state = m_Attributes[attribute];
    const std::lock_guard lock(state.mutex);
    state.registrations.deliver(value);
}

core::RefCountedPtr<comm::Value> Facade::makeValue(std::size_t attribute) const {
    auto value = comm::Value::make(m_Model, m_Interface.attributes[attribute]);
    if (!value) {
        logOf(m_Interface).error("no memory for a value of %s: it is dropped", m_Interface.attributes[attribute].name);
    }
    return value;
}

void* Facade::keep(comm::Call call) {
    const std::lock_guard lock(m_CallsMutex);
    void* context = nullptr;
    // Null makes the loop draw at least once and skips the zero after a wrap. If the last number
    // was 41, the next is 42, or 43 while 42 is still unanswered.
    while (context == nullptr || m_Calls.count(context) != 0) {  // 32 bits wrap around within years
        context = reinterpret_cast<void*>(++lastContext);
    }
    m_Calls.emplace(context, std::move(call));
    return context;
}

bool Facade::isUnused(AttributeState& state) const {
    const std::lock_guard lock(state.mutex);
    return state.registrations.empty();
}

// Doesn't lock m_Mutex, which attach already holds when it detaches, as does the thread of a call
// from inside which the implementation reports.
void Facade::closeAll() {
    for (std::size_t index = 0; index < m_Attributes.size(); ++index) {
        auto& state = m_Attributes[index];
        if (isUnused(state)) {
            continue;
        }
        // Read once, so that a detach can't turn it null between the test and the use.
        if (void* const implementation = m_Implementation) {
            const CallbackScope scope(&m_Interface);
            // Comes before endAll: with the list emptied first, a new signIn could subscribe just
            // before this unsubscribe and then get no values.
            m_Type->attributes[index].unsubscribe(implementation);
        }
        const std::lock_guard lock(state.mutex);
        state.registrations.endAll();
    }
}

}  // namespace qo::iface::adaptor::fcallcpp
