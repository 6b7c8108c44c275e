/*
 * Answers a peer's question with the interfaces of the connected providers and tells peers of
 * later changes. From a peer's request until its registration, the latest change of each provider
 * is stored for it; registering sends what was stored, and from then on changes go out at once.
 * List, changes and registration are sent under one mutex, which keeps them in order for each
 * peer.
 */
#include "InterfaceStatusProvider.h"

#include <qo/iface/adaptor/jsonws/JsonWsCommunicationTask.h>

#include <json/value.h>

#include <utility>

namespace qo::iface::adaptor::jsonws {

namespace {

Json::Value offer(const std::string& component, Json::Value interface) {
    Json::Value entry(Json::objectValue);
    entry["component"] = component;
    entry["interfaces"].append(std::move(interface));
    return entry;
}

/// The providers are in the order of their components.
Json::Value listAvailable(const std::vector<std::shared_ptr<ProviderBase>>& providers) {
    Json::Value list(Json::arrayValue);
    for (const auto& provider : providers) {
        if (!provider->isConnected()) {
            continue;
        }
        // Providers of one component are neighbours, so a look at the last entry is enough to
        // group them: A/x, A/y and B/z give two entries, the first with two interfaces.
        if (!list.empty() && list[list.size() - 1]["component"] == provider->component()) {
            list[list.size() - 1]["interfaces"].append(provider->interface());
        } else {
            list.append(offer(provider->component(), provider->interface()));
        }
    }
    return list;
}

}  // namespace

void InterfaceStatusProvider::publish(const ProviderBase& provider, bool available) {
    Json::Value change(Json::arrayValue);
    change.append(provider.interface());
    change.append(available);
    Json::Value status(Json::objectValue);
    status["list"].append(offer(provider.component(), std::move(change)));
    const std::string text = message::signal(address(Signal), JsonText::of(status));

    const std::lock_guard lock(m_Mutex);
    for (auto& [connection, client] : m_Clients) {
        if (client.isRegistered) {
            send(connection, text);
        } else {
            // Replaces an earlier change of the same provider, so a peer that registers late gets
            // its last state and not its history.
            client.missed[&provider] = text;
        }
    }
}

ProviderBase::Outcome InterfaceStatusProvider::request(const std::string& method, JsonView /*args*/,
                                                       const JsonText& token, ConnectionId connection,
                                                       Backlog::Entry /*entry*/) {
    const auto task = m_Task.lock();
    if (method != Method || !task) {
        return Outcome::Unknown;
    }
    const std::lock_guard lock(m_Mutex);  // a change that the list doesn't have is sent after it
    // Also creates the client, and from then on publish stores changes for a peer that hasn't
    // registered yet. The list built below replaces older ones.
    m_Clients[connection].missed.clear();
    Json::Value result(Json::objectValue);
    result["list"] = listAvailable(task->providers());
    send(connection, message::result(address(Method), JsonText::of(result), token));
    return Outcome::Served;
}

bool InterfaceStatusProvider::registerClient(const std::string& signal, bool /*forceSend*/, ConnectionId connection) {
    if (signal != Signal) {
        return false;
    }
    const std::lock_guard lock(m_Mutex);
    auto& client = m_Clients[connection];
    client.isRegistered = true;
    for (const auto& [provider, text] : std::exchange(client.missed, {})) {
        send(connection, text);
    }
    return true;
}

bool InterfaceStatusProvider::unregisterClient(const std::string& signal, ConnectionId connection) {
    if (signal != Signal) {
        return false;
    }
    const std::lock_guard lock(m_Mutex);
    // Stored changes go too. Nothing is kept for this peer until it asks or registers again.
    m_Clients.erase(connection);
    return true;
}

}  // namespace qo::iface::adaptor::jsonws
