#include "ExternalServiceHandler.h"

#include "InterfaceStatusProvider.h"

#include <qo/base/log/LogContextStream.h>
#include <qo/base/memory/Insist.h>
#include <qo/iface/adaptor/jsonws/Facade.h>
#include <qo/iface/adaptor/jsonws/JsonWsCommunicationTask.h>

#include <memory>
#include <new>
#include <optional>
#include <string>
#include <utility>
#include <vector>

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

/// Applies the offers and withdrawals of one message. It may have millions, so this keeps only a few facts for each
/// facade, and changes a facade's availability three times at most.
class ExternalServiceHandler::Offers {
public:
    Offers(ExternalServiceHandler& owner, ConnectionId connection) : m_Owner(owner), m_Connection(connection) {
        for (auto& facade : owner.m_Task.facades()) {
            m_Entries.emplace_back().facade = std::move(facade);
        }
    }

    void update(const std::string& component, JsonView interface, bool available) {
        const auto name = interface.string();  // no other value reads as the name of an interface
        if (!name) {
            return;
        }
        for (auto& entry : m_Entries) {
            if (entry.facade->interface() != *name) {
                continue;
            }
            if (entry.facade->component() == component) {
                apply(entry, available);
            } else if (available && !entry.otherComponent) {
                entry.otherComponent = component;
            }
        }
    }

    /// Call it after the last update.
    void finish() {
        for (const auto& entry : m_Entries) {
            if (entry.isOfferedAgain) {
                entry.facade->bind(m_Connection);
            }
            if (entry.otherComponent && !entry.facade->proxy().isReachable()) {
                reportOtherComponent(*entry.facade, *entry.otherComponent);
            }
        }
    }

private:
    struct Entry {
        std::shared_ptr<Facade> facade;
        bool wasWithdrawn = false;  // from then on, only the last change counts
        bool isOfferedAgain = false;
        std::optional<std::string> otherComponent;  // the first one that offers the facade's interface
    };

    void apply(Entry& entry, bool available) {
        if (entry.wasWithdrawn) {
            entry.isOfferedAgain = available;
        } else if (available) {
            entry.facade->bind(m_Connection);
        } else {
            entry.wasWithdrawn = true;
            if (entry.facade->unbind(m_Connection)) {
                m_Owner.askOthers(m_Connection);
            }
        }
    }

    /// Explains why an interface stays unavailable although a peer serves it.
    void reportOtherComponent(const Facade& facade, const std::string& component) {
        const std::string& name = facade.interface();
        m_Owner.m_Complaints.warn(m_Owner.m_Log, m_Connection, "", name, " is offered by component '", component,
                                  "', not by '", facade.component(), "': check interface.json_facade_BL",
                                  name.substr(name.rfind('.') + 1), "_target");
    }

    ExternalServiceHandler& m_Owner;
    const ConnectionId m_Connection;
    std::vector<Entry> m_Entries;
};

// The task owns the handlers below and the service handler, and runs them only while it lives.

class ExternalServiceHandler::GetAvailableHandler final : public IMethodCallResultHandler {
public:
    GetAvailableHandler(ExternalServiceHandler& owner, ConnectionId at) : connection(at), m_Owner(owner) {}

    void onResult(JsonView args) override {
        m_Owner.answered(connection);  // first: a facade that loses its peer meanwhile has this one asked again
        Offers offers(m_Owner, connection);
        for (const JsonView offer : args["list"]) {
            if (const auto component = message::textOf(offer["component"])) {
                for (const JsonView interface : offer["interfaces"]) {
                    offers.update(*component, interface, true);
                }
            }
        }
        offers.finish();
    }

    void onCustomError(JsonView error) override {
        m_Owner.answered(connection);
        const JsonText json = error.isLargerThan(message::MaxNameSize) ? JsonText("...") : error.text();
        const std::string_view text = error.isNull() ? "" : error.string().value_or(json.view());
        m_Owner.m_Complaints.warn(m_Owner.m_Log, connection, "failed to get available interfaces: '", text, "'");
    }

    void onBuiltinError(BuiltinError error) override {
        m_Owner.answered(connection);
        m_Owner.m_Complaints.warn(m_Owner.m_Log, connection,
                                  "failed to get available interfaces: error=", static_cast<int>(error));
    }

    const ConnectionId connection;

private:
    ExternalServiceHandler& m_Owner;
};

class ExternalServiceHandler::UpdateHandler final : public ISignalReceiveHandler {
public:
    UpdateHandler(ExternalServiceHandler& owner, ConnectionId connection) : m_Owner(owner), m_Connection(connection) {}

    void onSignal(JsonView args, Backlog::Entry /*entry*/) override {
        bool wellFormed = args["list"].isArray();
        Offers offers(m_Owner, m_Connection);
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
        offers.finish();
    }

    void onRegistrationEnded() override {}

private:
    static bool apply(const std::string& component, JsonView change, Offers& offers) {
        if (change.size() != 2) {
            return false;
        }
        const JsonView interface = *change.begin();
        const auto available = flagOf(*++change.begin());
        if (!message::textOf(interface) || !available) {
            return false;
        }
        offers.update(component, interface, *available);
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
    auto* const model = m_Task.resources().model;
    const auto answers = core::makeRefCounted<GetAvailableHandler>(model, *this, connection);
    auto updates = core::makeRefCounted<UpdateHandler>(model, *this, connection);
    if (!answers || !updates) {
        throw std::bad_alloc();
    }
    {
        const std::lock_guard lock(m_Mutex);
        m_Peers[connection].handler = answers;
    }
    ask(answers);
    m_Task.registerSignal(connection, addressOf(InterfaceStatusProvider::Signal), std::move(updates));
}

void ExternalServiceHandler::connectionClosed(ConnectionId connection) {
    {
        const std::lock_guard lock(m_Mutex);
        m_Peers.erase(connection);
    }
    bool wasBound = false;
    std::vector<std::shared_ptr<Facade>> facades;
    base::memory::insistForever([&] { facades = m_Task.facades(); });
    for (const auto& facade : facades) {
        wasBound = facade->unbind(connection) || wasBound;
    }
    if (wasBound) {
        askOthers(connection);
    }
}

void ExternalServiceHandler::ask(const core::RefCountedPtr<GetAvailableHandler>& handler) {
    m_Task.callMethod(handler->connection, m_Question, {}, handler);
}

/// Leaves out those that have yet to answer: that answer will do, and questions to a silent peer would pile up.
void ExternalServiceHandler::askOthers(ConnectionId connection) {
    std::vector<core::RefCountedPtr<GetAvailableHandler>> others;
    base::memory::insistForever([&] {
        const std::lock_guard lock(m_Mutex);
        others.reserve(m_Peers.size());
        for (auto& [other, peer] : m_Peers) {
            if (other != connection && !std::exchange(peer.isAsked, true)) {
                others.push_back(peer.handler);
            }
        }
    });
    for (const auto& other : others) {
        base::memory::insistForever([&] { ask(other); });
    }
}

void ExternalServiceHandler::answered(ConnectionId connection) {
    const std::lock_guard lock(m_Mutex);
    if (const auto peer = m_Peers.find(connection); peer != m_Peers.end()) {
        peer->second.isAsked = false;
    }
}

}  // namespace qo::iface::adaptor::jsonws
