#pragma once

#include <qo/sdk/com/corvane/navigation/VicsOnHorizon.h>

#include <set>

namespace sample {

/// What the application does for the navigation: it reports the traffic on the map tiles that the navigation follows.
///
/// The library calls it on one thread, and never two operations at once.
class TrafficService final : public qo::sdk::com::corvane::navigation::VicsOnHorizon {
public:
    void ClientRegister(void* context) override;
    void ClientUnregister(std::uint32_t clientId, void* context) override;
    void SetUpdateScope(std::uint32_t clientId, std::vector<std::uint64_t> addTiles,
                        std::vector<std::uint64_t> removeTiles, void* context) override;
    void GetLinkTraffic(std::vector<std::uint64_t> linkIds, void* context) override;
    void GetTrafficInformation(std::uint32_t msgIdIn, void* context) override;

    void subscribeTrafficUpdate() override { m_IsFollowed = true; }
    void unsubscribeTrafficUpdate() override { m_IsFollowed = false; }
    void subscribeErrorInformation() override {}
    void unsubscribeErrorInformation() override {}

    bool addListener(IListener* listener) override;
    bool removeListener(IListener* listener) override;

private:
    IListener* m_Library = nullptr;  // takes the outcomes, from addListener to removeListener
    std::uint32_t m_LastClient = 0;
    std::set<std::uint32_t> m_Clients;
    bool m_IsFollowed = false;
};

}  // namespace sample
