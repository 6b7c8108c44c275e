#include "TrafficService.h"

#include "Say.h"

namespace sample {

void TrafficService::ClientRegister(void* context) {
    m_Clients.insert(++m_LastClient);
    say("lets the navigation register for traffic, as client " + std::to_string(m_LastClient));
    m_Library->onClientRegisterAnswered(context, m_LastClient);
}

void TrafficService::ClientUnregister(std::uint32_t clientId, void* context) {
    m_Clients.erase(clientId);
    m_Library->onClientUnregisterAnswered(context);
}

void TrafficService::SetUpdateScope(std::uint32_t clientId, std::vector<std::uint64_t> addTiles,
                                    std::vector<std::uint64_t> /*removeTiles*/, void* context) {
    if (m_Clients.count(clientId) == 0) {
        m_Library->onSetUpdateScopeRefused(context, SetUpdateScopeErr::ClientUnknown);
        return;
    }
    m_Library->onSetUpdateScopeAnswered(context);
    if (!m_IsFollowed) {
        return;
    }
    std::vector<TileChangeInfo> changes;
    for (const auto tile : addTiles) {
        say("reports the traffic on map tile " + std::to_string(tile));
        changes.push_back({tile, TileScopeInfo::TileAdded, TileMessagesInfo::TileMessagesInit});
    }
    m_Library->onTrafficUpdateChanged(clientId, changes);
}

void TrafficService::GetLinkTraffic(std::vector<std::uint64_t> /*linkIds*/, void* context) {
    m_Library->onGetLinkTrafficAnswered(context, {});  // the roads are free
}

void TrafficService::GetTrafficInformation(std::uint32_t /*msgIdIn*/, void* context) {
    m_Library->onGetTrafficInformationRefused(context);  // it has given out no messages
}

bool TrafficService::addListener(IListener* listener) {
    m_Library = listener;
    listener->onAvailable(this);  // from now on the navigation sees this service
    return true;
}

bool TrafficService::removeListener(IListener* /*listener*/) {
    m_Library = nullptr;
    return true;
}

}  // namespace sample
