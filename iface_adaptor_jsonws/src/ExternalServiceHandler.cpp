#include "ExternalServiceHandler.h"

#include "InterfaceStatusProvider.h"

#include <qo/base/log/LogContextStream.h>
#include <qo/iface/adaptor/jsonws/Facade.h>
#include <qo/iface/adaptor/jsonws/JsonWsCommunicationTask.h>

#include <algorithm>
#include <memory>
#include <optional>
#include <utility>

namespace qo::iface::adaptor::jsonws {

namespace {

MessageAddress addressOf(const char* member) {
    return {"", std::string(InterfaceStatusProvider::Interface) + '.' + member};
}

/// Null counts as false, a number as whether it isn't 0.
std::optional<bool> flagOf(JsonView value) {
    if (const auto number = value.real()) {
        return *number != 0;
    }
    return value.isNull() ? false : value.boolean();
}

}  // namespace

// The task owns the handlers below and the service handler, and runs them only while it lives.

class ExternalServiceHandler::GetAvailableHandler final : public IMethodCallResultHandler {
public:
    GetAvailableHandler(ExternalServiceHandler& owner, ConnectionId connection)
        : m_Owner(owner),
          m_Connection(connection) {}

    void onResult(JsonView args) override {
        m_Owner.answered(m_Connection);  // first: a facade that loses its peer meanwhile has this one asked again
        std::vector<MessageAddress> offers;
        for (const JsonView offer : args["list"]) {
            const auto component = message::textOf(offer["component"]);
            for (const JsonView interface : offer["interfaces"]) {
                const auto name = message::textOf(interface);
                if (component && name) {
                    m_Owner.update(*component, *name, m_Connection, true);
                    offers.push_back({*component, *name});
                }
            }
        }
        m_Owner.reportOtherComponents(offers, m_Connection);
    }

    void onCustomError(JsonView error) override {
        m_Owner.answered(m_Connection);
        m_Owner.m_Complaints.warn(m_Owner.m_Log, m_Connection, "failed to get available interfaces: '",
                                  message::textOf(error).value_or(std::string(error.text().view())), "'");
    }

    void onBuiltinError(BuiltinError error) override {
        m_Owner.answered(m_Connection);
        m_Owner.m_Complaints.warn(m_Owner.m_Log, m_Connection,
                                  "failed to get available interfaces: error=", static_cast<int>(error));
    }

private:
    ExternalServiceHandler& m_Owner;
    const ConnectionId m_Connection;
};

class ExternalServiceHandler::UpdateHandler final : public ISignalReceiveHandler {
public:
    UpdateHandler(ExternalServiceHandler& owner, ConnectionId connection) : m_Owner(owner), m_Connection(connection) {}

    void onSignal(JsonView args, Backlog::Entry /*entry*/) override {
        bool wellFormed = args["list"].isArray();
        std::vector<MessageAddress> offers;
        for (const JsonView offer : args["list"]) {
            const auto component = message::textOf(offer["component"]);
            const JsonView changes = offer["interfaces"];
            wellFormed = wellFormed && offer.isObject() && component && changes.isArray();
            for (const JsonView change : changes) {
                wellFormed = component && apply(*component, change, offers) && wellFormed;
            }
        }
        if (!wellFormed) {
            m_Owner.m_Complaints.warn(m_Owner.m_Log, m_Connection,
                                      "malformed signal: ", InterfaceStatusProvider::Interface, '.',
                                      InterfaceStatusProvider::Signal);
        }
        m_Owner.reportOtherComponents(offers, m_Connection);
    }

    void onRegistrationEnded() override {}

private:
    bool apply(const std::string& component, JsonView change, std::vector<MessageAddress>& offers) {
        if (change.size() != 2) {
            return false;
        }
        const auto name = message::textOf(*change.begin());
        const auto available = flagOf(*++change.begin());
        if (!name || !available) {
            return false;
        }
        m_Owner.update(component, *name, m_Connection, *available);
        if (*available) {
            offers.push_back({component, *name});
        }
        return true;
    }

    ExternalServiceHandler& m_Owner;
    const ConnectionId m_Connection;
};

ExternalServiceHandler::ExternalServiceHandler(JsonWsCommunicationTask& task)
    : m_Task(task),
      m_Question(addressOf(InterfaceStatusProvider::Method)) {}

void ExternalServiceHandler::connectionOpened(ConnectionId connection) {
    if (m_Task.facades().empty()) {
        return;
    }
    {
        const std::lock_guard lock(m_Mutex);
        m_IsAsked[connection] = true;
    }
    ask(connection);
    if (auto handler = core::makeRefCounted<UpdateHandler>(m_Task.resources().model, *this, connection)) {
        m_Task.registerSignal(connection, addressOf(InterfaceStatusProvider::Signal), std::move(handler));
    }
}

void ExternalServiceHandler::connectionClosed(ConnectionId connection) {
    {
        const std::lock_guard lock(m_Mutex);
        m_IsAsked.erase(connection);
    }
    bool wasBound = false;
    for (const auto& facade : m_Task.facades()) {
        wasBound = facade->unbind(connection) || wasBound;
    }
    if (wasBound) {
        askOthers(connection);
    }
}

void ExternalServiceHandler::ask(ConnectionId connection) {
    if (auto handler = core::makeRefCounted<GetAvailableHandler>(m_Task.resources().model, *this, connection)) {
        m_Task.callMethod(connection, m_Question, {}, std::move(handler));
    } else {
        answered(connection);  // so that it can be asked again
        m_Complaints.warn(m_Log, connection, "failed to get available interfaces: no memory");
    }
}

/// Leaves out those that have yet to answer: that answer will do, and questions to a silent peer would pile up.
void ExternalServiceHandler::askOthers(ConnectionId connection) {
    std::vector<ConnectionId> others;
    {
        const std::lock_guard lock(m_Mutex);
        for (auto& [other, isAsked] : m_IsAsked) {
            if (other != connection && !std::exchange(isAsked, true)) {
                others.push_back(other);
            }
        }
    }
    for (const auto other : others) {
        ask(other);
    }
}

void ExternalServiceHandler::answered(ConnectionId connection) {
    const std::lock_guard lock(m_Mutex);
    if (const auto peer = m_IsAsked.find(connection); peer != m_IsAsked.end()) {
        peer->second = false;
    }
}

void ExternalServiceHandler::update(const std::string& component, const std::string& interface, ConnectionId connection,
                                    bool available) {
    for (const auto& facade : m_Task.facades()) {
        if (facade->component() != component || facade->interface() != interface) {
            continue;
        }
        if (available) {
            facade->bind(connection);
        } else if (facade->unbind(connection)) {
            askOthers(connection);
        }
    }
}

// Tells why an interface stays unavailable although a peer serves it.
void ExternalServiceHandler::reportOtherComponents(const std::vector<MessageAddress>& offers, ConnectionId connection) {
    for (const auto& facade : m_Task.facades()) {
        const auto offer = std::find_if(offers.begin(), offers.end(), [&](const MessageAddress& candidate) {
            return candidate.name == facade->interface() && candidate.component != facade->component();
        });
        if (offer != offers.end() && !facade->proxy().isReachable()) {
            const auto key = "json_facade_BL" + offer->name.substr(offer->name.rfind('.') + 1) + "_target";
            m_Complaints.warn(m_Log, connection, "", offer->name, " is offered by component '", offer->component,
                              "', not by '", facade->component(), "': check interface.", key);
        }
    }
}

}  // namespace qo::iface::adaptor::jsonws
