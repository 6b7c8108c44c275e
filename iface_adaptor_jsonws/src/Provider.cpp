/*
 * Serves the operations and attributes of one implementation to JSON connections. A request is
 * looked up by name and placed with a Request as its caller, which later hands the ended call to
 * answer, and that sends the reply to the connection that asked. For signals, each attribute has a
 * state with its own mutex, holding the registered clients, the subscription to the implementation
 * and the last signal text. Arriving values go to the clients under that mutex. One index, found
 * by name or by indexOf, selects the matching entries in the interface, the addresses and the
 * states.
 */
#include "Addresses.h"

#include <qo/base/config/Configuration.h>
#include <qo/iface/adaptor/jsonws/Codec.h>
#include <qo/iface/adaptor/jsonws/JsonWsCommunicationTask.h>
#include <qo/iface/adaptor/jsonws/Provider.h>

#include <new>
#include <utility>

namespace qo::iface::adaptor::jsonws {

namespace {

template <class Line>
std::optional<std::size_t> find(const Line* lines, std::size_t count, const std::string& name) {
    for (std::size_t index = 0; index < count; ++index) {
        if (name == lines[index].name) {
            return index;
        }
    }
    return std::nullopt;
}

}  // namespace

/// The caller of the implementation for one request: knows where the answer has to go.
class Provider::Request final : public comm::ICaller {
public:
    // Shares ownership of the provider, so the provider outlives the call, and so does the binder
    // that resources() returns by reference. The backlog entry isn't read here; holding it keeps
    // this share of it until the caller is destroyed.
    Request(std::shared_ptr<Provider> provider, const JsonText& token, ConnectionId connection, Backlog::Entry entry)
        : m_Provider(std::move(provider)),
          m_Token(token),
          m_Connection(connection),
          m_Entry(std::move(entry)) {}

    const core::ResourcesBinder& resources() const override { return m_Provider->m_Resources; }
    void callEnded(core::RefCountedPtr<const comm::PendingCall> call) override {
        m_Provider->answer(*call, m_Token, m_Connection);
    }

private:
    const std::shared_ptr<Provider> m_Provider;
    const JsonText m_Token;
    const ConnectionId m_Connection;
    const Backlog::Entry m_Entry;
};

std::shared_ptr<Provider> Provider::create(const std::shared_ptr<JsonWsCommunicationTask>& task,
                                           const ServedInterface& type, comm::DynamicProxy implementation,
                                           std::string component) {
    return core::makeShared<Provider>(task->resources().model, task, type, std::move(implementation),
                                      std::move(component));
}

// The parameter component is moved into the base class first. The addresses therefore read
// this->component(), as the parameter of the same name no longer holds the text.
Provider::Provider(const std::shared_ptr<JsonWsCommunicationTask>& task, const ServedInterface& type,
                   comm::DynamicProxy implementation, std::string component)
    : ProviderBase(task, std::move(component), type.interface.name),
      m_Type(type),
      m_Agent(task->resources().agent),
      m_Resources(task->resources().model, {}),
      m_Implementation(std::move(implementation)),
      m_Operations(
          addressesOf(this->component(), type.interface, type.interface.operations, type.interface.operationCount)),
      m_Attributes(
          addressesOf(this->component(), type.interface, type.interface.attributes, type.interface.attributeCount)),
      m_Log(typeid(Provider), type.interface.name),
      m_IsDynamic(
          base::config::Configuration::getSection("interface").getBool("private_json_dynamic_subscriptions", false)),
      m_States(type.interface.attributeCount) {}

// Stands apart from the constructor because weak_from_this() yields an empty pointer until a
// shared_ptr owns the object.
void Provider::registered() {
    m_Implementation.subscribe(weak_from_this(), m_Agent);
}

void Provider::availabilityChanged(bool available) {
    // setConnected has to run for both directions, so it comes first in the condition. Signing in
    // is left for the case that the implementation is available.
    if (!setConnected(available) || !available) {
        return;
    }
    for (std::size_t index = 0; index < m_States.size(); ++index) {
        auto& state = m_States[index];
        const std::lock_guard lock(state.mutex);
        // The end of a subscription may still be on its way; subscriptionEnded signs in then. Replacing it here would
        // lose values if it is sound.
        state.mayBeStale = static_cast<bool>(state.subscription);
        // A peer may have registered when the implementation had left and this object didn't know yet.
        if (!m_IsDynamic || !state.clients.empty()) {
            signIn(index);
        }
    }
}

// Unknown means that nothing was sent, so the reply is left to the caller. Refused means that the
// error has already gone to the connection. With Served, the reply comes from answer once the call
// has ended.
ProviderBase::Outcome Provider::request(const std::string& method, JsonView args, const JsonText& token,
                                        ConnectionId connection, Backlog::Entry entry) {
    const auto index = find(m_Type.interface.operations, m_Type.interface.operationCount, method);
    if (!index) {
        return Outcome::Unknown;
    }
    const auto refuse = [&](BuiltinError error) {
        send(connection, message::methodError(m_Operations[*index], error, "", token));
        return Outcome::Refused;
    };
    // Comes after the lookup, so an unknown method is reported as Unknown even without a backlog
    // entry.
    if (!entry) {
        return refuse(BuiltinError::NotProcessed);
    }
    const comm::OperationType& operation = m_Type.interface.operations[*index];
    // Argument sizes of 48 and 16 for the result with the token 17 start this at 48 + 16 + 2 = 66.
    std::size_t memory = operation.argument->size + operation.result->size + token.view().size();
    // Stays like this if makeShared or place throws bad_alloc, which leads to NotProcessed in the
    // switch.
    Placement placement = Placement::Unreachable;
    try {
        auto caller = core::makeShared<Request>(m_Resources.model, shared_from_this(), token, connection, entry);
        placement = m_Type.operations[*index].place(args, m_Implementation, operation, std::move(caller), memory);
    } catch (const std::bad_alloc&) {
        // refused below, like a call for which the model has no memory
    }
    switch (placement) {
        case Placement::Unreadable:
            m_Complaints.error(m_Log, connection, "failed to deserialize message!");
            return refuse(BuiltinError::InvalidArguments);
        case Placement::Unreachable:
            return refuse(BuiltinError::NotProcessed);
        case Placement::Placed:
            // The Request got a copy of the entry, so this one is still usable here, even if the
            // call has been answered in the meantime.
            entry->raiseTo(memory);
            break;
    }
    return Outcome::Served;
}

// Runs when the call has ended, through Request::callEnded. The status decides how the outcome is
// read: as the operation's result type or as its error type. An operation without an error type
// sends its custom error with an empty JsonText.
void Provider::answer(const comm::PendingCall& call, const JsonText& token, ConnectionId connection) {
    const std::size_t index = m_Type.interface.indexOf(call.operation());
    const auto& operation = m_Type.operations[index];
    const auto& address = m_Operations[index];
    switch (call.status()) {
        case comm::CallStatus::Answered:
            m_Log.verbose("onResult() : senderHandle=%u", connection);
            send(connection, message::result(address, toJson(*operation.result, call.outcome()), token));
            break;
        case comm::CallStatus::Refused:
            m_Complaints.warn(m_Log, 0, "onError() : command=", call.operation().name);
            send(connection,
                 message::customError(address, operation.error ? toJson(*operation.error, call.outcome()) : JsonText(),
                                      token));
            break;
        case comm::CallStatus::Released:
            m_Complaints.warn(m_Log, 0, "onNotProcessed() : command=", call.operation().name);
            send(connection, message::methodError(address, BuiltinError::NotProcessed, "", token));
            break;
    }
}

// Returns false just for an unknown signal. A second registration of the same client is answered
// with AlreadyRegistered and still returns true, because the signal was found.
bool Provider::registerClient(const std::string& signalName, bool forceSend, ConnectionId connection) {
    const auto index = find(m_Type.interface.attributes, m_Type.interface.attributeCount, signalName);
    if (!index) {
        return false;
    }
    // Made before the attribute's mutex is taken, so others don't wait for the conversion. It
    // carries "invalid":true and is used if no signal has arrived yet. If no value can be made, it
    // stays empty and addClient sends nothing in its place.
    std::string standIn;
    if (forceSend) {
        if (const auto value = comm::Value::make(m_Resources.model, m_Type.interface.attributes[*index])) {
            standIn = signal(*index, *value, false);
        }
    }
    if (!addClient(*index, connection, forceSend, std::move(standIn))) {
        m_Log.verbose("client %u already registered", connection);
        send(connection, message::signalError(m_Attributes[*index], BuiltinError::AlreadyRegistered,
                                              "signal '" + signalName + "' is already registered"));
    }
    return true;
}

bool Provider::addClient(std::size_t index, ConnectionId connection, bool forceSend, std::string standIn) {
    auto& state = m_States[index];
    const std::lock_guard lock(state.mutex);
    if (!state.clients.insert(connection).second) {
        return false;
    }
    m_Log.debug("register client %u", connection);
    // Done under the mutex, so the stored signal is handed to send before any newer one that
    // valueArrived passes on. It also precedes signIn, which may cancel this registration again;
    // the client then gets RegistrationCancelled, and addClient still returns true.
    if (forceSend && (state.lastSignal || !standIn.empty())) {
        send(connection, state.lastSignal.value_or(std::move(standIn)));
    }
    signIn(index);
    return true;
}

bool Provider::unregisterClient(const std::string& signalName, ConnectionId connection) {
    const auto index = find(m_Type.interface.attributes, m_Type.interface.attributeCount, signalName);
    if (!index) {
        return false;
    }
    if (!removeClient(*index, connection)) {
        m_Log.verbose("client %u was not registered", connection);
        send(connection, message::signalError(m_Attributes[*index], BuiltinError::NotRegistered,
                                              "signal '" + signalName + "' is not registered"));
    }
    return true;
}

// Ignores the results, since a closed connection needs no NotRegistered error for signals that it
// never registered. The mutexes are taken one after another, not together.
void Provider::connectionClosed(ConnectionId connection) {
    for (std::size_t index = 0; index < m_States.size(); ++index) {
        removeClient(index, connection);
    }
}

bool Provider::removeClient(std::size_t index, ConnectionId connection) {
    auto& state = m_States[index];
    const std::lock_guard lock(state.mutex);
    if (state.clients.erase(connection) == 0) {
        return false;
    }
    m_Log.debug("unregister client %u", connection);
    // With dynamic subscriptions the last client takes the subscription with it. The last signal
    // goes too, because it would no longer be updated and a later client could get an outdated
    // value. Otherwise both stay for the next client.
    if (m_IsDynamic && state.clients.empty()) {
        state.subscription.signOut();
        state.lastSignal.reset();
    }
    return true;
}

/// Call it with the attribute's mutex held.
void Provider::signIn(std::size_t index) {
    auto& subscription = m_States[index].subscription;
    if (subscription) {
        return;
    }
    // Read before signing in. Read afterwards, an implementation that arrives just after a failed
    // attempt would look reachable, and clients would be cancelled although availabilityChanged is
    // about to sign in for them.
    const bool wasReachable = m_Implementation.isReachable();  // if not, availabilityChanged signs in later
    subscription =
        comm::Subscription::signIn(m_Implementation, m_Type.interface.attributes[index], weak_from_this(), m_Resources);
    if (wasReachable && !subscription) {  // without memory, or the implementation has just left
        cancelClients(index);
    }
}

/// Call it with the attribute's mutex held.
void Provider::cancelClients(std::size_t index) {
    auto& state = m_States[index];
    const std::string text = message::signalError(m_Attributes[index], BuiltinError::RegistrationCancelled,
                                                  "subscription cancelled from server");
    for (const auto client : state.clients) {
        send(client, text);
    }
    state.clients.clear();
    state.lastSignal.reset();
}

void Provider::valueArrived(const comm::SubscriptionLink& link, const core::RefCountedPtr<const comm::Value>& value) {
    const std::size_t index = m_Type.interface.indexOf(link.attribute());
    m_Log.verbose("onStatus()");
    // Converted once for all clients and before locking, so a large value doesn't hold up
    // registrations. The price is a wasted conversion if the link turns out to be outdated.
    std::string text = signal(index, *value, true);
    auto& state = m_States[index];
    const std::lock_guard lock(state.mutex);
    // A value from an earlier subscription may arrive after a new one has begun. It must neither
    // reach the clients nor replace the last signal.
    if (!state.subscription.is(link)) {
        return;
    }
    for (const auto client : state.clients) {
        send(client, text);
    }
    // Kept even without clients, so that one that registers later with forceSend gets it at once.
    // The move has to follow the loop, which still reads the text.
    state.lastSignal = std::move(text);
}

void Provider::subscriptionEnded(const comm::SubscriptionLink& link) {
    const std::size_t index = m_Type.interface.indexOf(link.attribute());
    auto& state = m_States[index];
    const std::lock_guard lock(state.mutex);
    if (!state.subscription.is(link)) {
        return;
    }
    m_Log.warn("onCancel()");
    // Has to be emptied before signIn, which returns at once while a subscription is set.
    state.subscription = {};
    cancelClients(index);
    // A set flag means that the implementation became available again while this subscription was
    // still in place, so availabilityChanged couldn't sign in. With dynamic subscriptions there is
    // nothing to renew, as cancelClients has just removed the clients and the next one to register
    // signs in.
    if (std::exchange(state.mayBeStale, false) && !m_IsDynamic) {
        signIn(index);
    }
}

std::string Provider::signal(std::size_t index, const comm::Value& value, bool valid) const {
    return message::signal(m_Attributes[index], toJson(*m_Type.attributes[index].status, value.record()), valid);
}

std::vector<std::string> Provider::secretNames() const {
    return secretNamesOf(m_Type, m_Operations, m_Attributes);
}

}  // namespace qo::iface::adaptor::jsonws
