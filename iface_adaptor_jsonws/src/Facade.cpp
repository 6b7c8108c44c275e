#include "Addresses.h"

#include <qo/iface/adaptor/jsonws/Codec.h>
#include <qo/iface/adaptor/jsonws/Facade.h>
#include <qo/iface/adaptor/jsonws/JsonWsCommunicationTask.h>

#include <new>
#include <utility>

namespace qo::iface::adaptor::jsonws {

/// Ends the call with what the peer answered.
class Facade::ResultHandler final : public IMethodCallResultHandler {
public:
    ResultHandler(const CalledOperation& type, comm::Call call) : m_Type(type), m_Call(std::move(call)) {}

    void onResult(JsonView args) override {
        if (fromJson(args, *m_Type.result, m_Call.result())) {
            m_Call.answer();
        } else {
            m_Call.refuse();
        }
    }

    void onCustomError(JsonView error) override {
        if (m_Type.error) {
            fromJson(error, *m_Type.error, m_Call.error());  // what can't be read leaves the default
        }
        m_Call.refuse();
    }

    void onBuiltinError(BuiltinError /*error*/) override { m_Call.release(); }

private:
    const CalledOperation& m_Type;
    comm::Call m_Call;
};

/// One registration at the task. It may still be told of its end when the facade has made another one, even on the same
/// connection.
class Facade::SignalHandler final : public ISignalReceiveHandler {
public:
    SignalHandler(std::weak_ptr<Facade> owner, std::size_t index, ConnectionId at)
        : attribute(index),
          connection(at),
          m_Facade(std::move(owner)) {}

    void onSignal(JsonView args, Backlog::Entry entry) override {
        if (const auto facade = m_Facade.lock()) {
            facade->signalArrived(*this, args, std::move(entry));
        }
    }
    void onRegistrationEnded() override {
        if (const auto facade = m_Facade.lock()) {
            facade->registrationEnded(*this);
        }
    }

    const std::size_t attribute;
    const ConnectionId connection;

private:
    const std::weak_ptr<Facade> m_Facade;
};

std::shared_ptr<Facade> Facade::create(core::memory::Model* model, const CalledInterface& type, std::string component) {
    return core::makeShared<Facade>(model, model, type, std::move(component));
}

Facade::Facade(core::memory::Model* model, const CalledInterface& type, std::string component)
    : m_Model(model),
      m_Type(type),
      m_Component(std::move(component)),
      m_Interface(type.interface.name),
      m_Operations(addressesOf(m_Component, type.interface, type.interface.operations, type.interface.operationCount)),
      m_Attributes(addressesOf(m_Component, type.interface, type.interface.attributes, type.interface.attributeCount)),
      m_Log(typeid(Facade), type.interface.name),
      m_States(type.interface.attributeCount) {}

Facade::~Facade() = default;

void Facade::bind(ConnectionId connection) {
    ConnectionId none = 0;
    if (!m_Connection.compare_exchange_strong(none, connection)) {
        return;
    }
    // Subscriptions that a peer still holds after it withdrew the interface would stay silent now: their subscribers
    // are told, and can subscribe here.
    for (std::size_t index = 0; index < m_States.size(); ++index) {
        auto& state = m_States[index];
        const std::lock_guard lock(state.mutex);
        if (state.source && state.source->connection != connection) {
            giveUp(index);
        }
    }
    m_Master.setAvailable(true);
}

bool Facade::unbind(ConnectionId connection) {
    if (m_Connection != connection) {
        return false;
    }
    m_Master.setAvailable(false);
    m_Connection = 0;
    return true;
}

void Facade::call(comm::Call call) {
    const ConnectionId connection = m_Connection;
    const auto task = connection == 0 ? nullptr : m_Task.lock();
    if (!task) {
        return;
    }
    const std::size_t index = m_Type.interface.indexOf(call.operation());
    const auto& operation = m_Type.operations[index];
    try {
        const JsonText args = toJson(*operation.argument, call.argument());
        if (auto handler = core::makeRefCounted<ResultHandler>(m_Model, operation, std::move(call))) {
            task->callMethod(connection, m_Operations[index], args, std::move(handler));
        }
    } catch (const std::bad_alloc&) {  // the call is released
    }
}

void Facade::signIn(comm::Registration registration) {
    const std::size_t index = m_Type.interface.indexOf(registration.attribute());
    auto& state = m_States[index];
    const std::lock_guard lock(state.mutex);
    try {
        if (!state.source) {
            state.source = registerAt(m_Connection, index);
        }
        if (state.source) {
            state.registrations.add(std::move(registration));
        }
    } catch (const std::bad_alloc&) {
    }
    // A registration that wasn't added ends here, so its subscriber is told and can try again.
}

void Facade::signOut(const comm::SubscriptionLink& link) {
    const std::size_t index = m_Type.interface.indexOf(link.attribute());
    auto& state = m_States[index];
    const std::lock_guard lock(state.mutex);
    state.registrations.remove(link);
    // A peer that has withdrawn the interface isn't bothered; its registration serves the next subscriber, if it
    // returns.
    if (state.registrations.empty() && state.source && state.source->connection == m_Connection) {
        giveUp(index);
    }
}

/// Unregisters at the peer and ends all subscriptions. Call it with the attribute's mutex held, and only if there is a
/// source.
void Facade::giveUp(std::size_t index) {
    auto& state = m_States[index];
    if (const auto task = m_Task.lock()) {
        task->unregisterSignal(state.source->connection, m_Attributes[index]);
    }
    state.source = nullptr;
    state.registrations.endAll();
}

/// Null if there is no memory, or if the task doesn't accept the registration.
core::RefCountedPtr<const Facade::SignalHandler> Facade::registerAt(ConnectionId connection, std::size_t index) {
    const auto task = connection == 0 ? nullptr : m_Task.lock();
    auto handler = core::makeRefCounted<SignalHandler>(m_Model, weak_from_this(), index, connection);
    return task && handler && task->registerSignal(connection, m_Attributes[index], handler) ? handler : nullptr;
}

void Facade::signalArrived(const SignalHandler& source, JsonView args, Backlog::Entry entry) {
    const std::size_t index = source.attribute;
    auto& state = m_States[index];
    Backlog::Share* const share = entry.get();  // lives as long as the value
    const auto value =
        entry ? comm::Value::make(m_Model, m_Type.interface.attributes[index], std::move(entry)) : nullptr;
    if (!value) {  // no value is left out silently: the subscribers are told that they get no more
        const std::lock_guard lock(state.mutex);
        if (state.source.get() == &source) {
            giveUp(index);
        }
        return;
    }
    std::size_t memory = m_Type.interface.attributes[index].status->size;
    if (!fromJson(args, *m_Type.attributes[index].status, value->record(), memory)) {
        m_Log.verbose("%s has a value that can't be read", m_Attributes[index].name.c_str());
        return;
    }
    share->raiseTo(memory);
    const std::lock_guard lock(state.mutex);
    if (state.source.get() == &source) {
        state.registrations.deliver(value);
    }
}

void Facade::registrationEnded(const SignalHandler& source) {
    auto& state = m_States[source.attribute];
    const std::lock_guard lock(state.mutex);
    if (state.source.get() == &source) {
        state.source = nullptr;
        state.registrations.endAll();
    }
}

std::vector<std::string> Facade::secretNames() const {
    return secretNamesOf(m_Type, m_Operations, m_Attributes);
}

}  // namespace qo::iface::adaptor::jsonws
