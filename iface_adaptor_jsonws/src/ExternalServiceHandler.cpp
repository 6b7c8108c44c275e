#include "ExternalServiceHandler.h"

#include "InterfaceStatusProvider.h"

#include <qo/iface/adaptor/jsonws/Facade.h>
#include <qo/iface/adaptor/jsonws/JsonWsCommunicationTask.h>

#include <algorithm>
#include <memory>
#include <optional>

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
        m_Owner.reportOtherComponents(offers);
    }

    void onCustomError(JsonView error) override {
        base::log::WarnStream(&m_Owner.m_Log)
            << "failed to get available interfaces: '"
            << message::textOf(error).value_or(std::string(error.text().view())) << "'";
    }

    void onBuiltinError(BuiltinError error) override {
        m_Owner.m_Log.warn("failed to get available interfaces: error=%d", static_cast<int>(error));
    }

private:
    ExternalServiceHandler& m_Owner;
    const ConnectionId m_Connection;
};

class ExternalServiceHandler::UpdateHandler final : public ISignalReceiveHandler {
public:
    UpdateHandler(ExternalServiceHandler& owner, ConnectionId connection) : m_Owner(owner), m_Connection(connection) {}

    void onSignal(JsonView args) override {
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
            m_Owner.m_Log.warn("malformed signal: %s.%s", InterfaceStatusProvider::Interface,
                               InterfaceStatusProvider::Signal);
        }
        m_Owner.reportOtherComponents(offers);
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

void ExternalServiceHandler::connectionOpened(ConnectionId connection) {
    if (m_Task.facades().empty()) {
        return;
    }
    m_Task.callMethod(connection, addressOf(InterfaceStatusProvider::Method), {},
                      std::make_unique<GetAvailableHandler>(*this, connection));
    m_Task.registerSignal(connection, addressOf(InterfaceStatusProvider::Signal),
                          std::make_shared<UpdateHandler>(*this, connection));
}

void ExternalServiceHandler::connectionClosed(ConnectionId connection) {
    for (const auto& facade : m_Task.facades()) {
        facade->unbind(connection);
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
        } else {
            facade->unbind(connection);
        }
    }
}

// Tells why an interface stays unavailable although a peer serves it.
void ExternalServiceHandler::reportOtherComponents(const std::vector<MessageAddress>& offers) const {
    for (const auto& facade : m_Task.facades()) {
        const auto offer = std::find_if(offers.begin(), offers.end(), [&](const MessageAddress& candidate) {
            return candidate.name == facade->interface() && candidate.component != facade->component();
        });
        if (offer != offers.end() && !facade->proxy().isReachable()) {
            const auto key = "json_facade_BL" + offer->name.substr(offer->name.rfind('.') + 1) + "_target";
            m_Log.warn("%s is offered by component '%s', not by '%s': check interface.%s", offer->name.c_str(),
                       offer->component.c_str(), facade->component().c_str(), key.c_str());
        }
    }
}

}  // namespace qo::iface::adaptor::jsonws
