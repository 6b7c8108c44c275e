/*
 * Plays a traffic service with one fixed jam, and answers each call before returning from it. The
 * library passes a context with a call and gets it back with the outcome, which ties the two
 * together. `addListener` has to come first, because the outcomes go through the listener stored
 * there.
 */
#include "TrafficService.h"

#include "Say.h"

#include <algorithm>

namespace sample {
namespace {

// This service knows of a single jam, on one link of the map.
constexpr std::uint64_t Bridge = 42;
constexpr std::uint32_t JamId = 1;
constexpr std::uint16_t JamLength = 800;  // in metres

constexpr std::uint16_t NoError = 0;

}  // namespace

// Ids start at 1 and aren't reused after a client has unregistered, because the counter only
// grows.
void TrafficService::ClientRegister(void* context) {
    m_Clients.insert(++m_LastClient);
    m_Library->onClientRegisterAnswered(context, m_LastClient);
}

void TrafficService::ClientUnregister(std::uint32_t clientId, void* context) {
    m_Clients.erase(clientId);
    m_Library->onClientUnregisterAnswered(context);
}

void TrafficService::SetUpdateScope(std::uint32_t clientId, std::vector<std::uint64_t> addTiles,
                                    std::vector<std::uint64_t> /*removeTiles*/, void* context) {
    // Only ids handed out by `ClientRegister` and not yet unregistered are accepted.
    if (m_Clients.count(clientId) == 0) {
        m_Library->onSetUpdateScopeRefused(context, SetUpdateScopeErr::ClientUnknown);
        return;
    }
    m_Library->onSetUpdateScopeAnswered(context);
    if (!m_IsFollowed) {
        return;
    }
    // Each added tile is reported as new, even if it was added before. Removed tiles cause no
    // report.
    std::vector<TileChangeInfo> changes;
    for (const auto tile : addTiles) {
        changes.push_back({tile, TileScopeInfo::TileAdded, TileMessagesInfo::TileMessagesInit});
    }
    m_Library->onTrafficUpdateChanged(clientId, changes);
}

// Links without a jam are left out, so a request that doesn't include the bridge is answered with
// an empty list.
void TrafficService::GetLinkTraffic(std::vector<std::uint64_t> linkIds, void* context) {
    std::vector<MessagesOnLink> traffic;
    if (std::find(linkIds.begin(), linkIds.end(), Bridge) != linkIds.end()) {
        say("reports a jam on the bridge");
        LinkTrafficMessage jam;
        jam.type = LinkTrafficMessageType::TrafficJam;
        jam.msgId = JamId;
        jam.length = JamLength;
        traffic.push_back({Bridge, {jam}});
    }
    m_Library->onGetLinkTrafficAnswered(context, traffic);
}

// The only id that can be asked for is the one that `GetLinkTraffic` reports.
void TrafficService::GetTrafficInformation(std::uint32_t msgIdIn, void* context) {
    if (msgIdIn != JamId) {
        m_Library->onGetTrafficInformationRefused(context);
        return;
    }
    Information jam;
    jam.InformationType = InformationType::TrafficJamInformation;
    jam.Length = JamLength;
    m_Library->onGetTrafficInformationAnswered(context, JamId, {jam});
}

// The library doesn't keep values that were reported before a subscription, so the current one is reported here.
void TrafficService::subscribeErrorInformation() {
    m_Library->onErrorInformationChanged(NoError);
}

bool TrafficService::addListener(IListener* listener) {
    // Must be set before `onAvailable`, since the library may call this service from then on and
    // the outcomes go through this pointer.
    m_Library = listener;
    listener->onAvailable(this);  // from now on, the navigation can use this service
    return true;
}

bool TrafficService::removeListener(IListener* /*listener*/) {
    m_Library = nullptr;
    return true;
}

}  // namespace sample
