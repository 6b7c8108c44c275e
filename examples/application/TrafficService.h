#pragma once

#include <qo/sdk/com/corvane/navigation/VicsOnHorizon.h>

#include <set>

namespace sample {

/// A service that the application implements for the navigation. It reports the traffic on the map tiles that the
/// navigation follows.
///
/// It needs no lock: it has no thread of its own, and the library calls one of its functions at a time.
class TrafficService final : public qo::sdk::com::corvane::navigation::VicsOnHorizon {
public:
    void ClientRegister(void* context) override;
    void ClientUnregister(std::uint32_t clientId, void* context) override;
    void SetUpdateScope(std::uint32_t clientId, std::vector<std::uint64_t> addTiles,
                        std::vector<std::uint64_t> removeTiles, void* context) override;
    void GetLinkTraffic(std::vector<std::uint64_t> linkIds, void* context) override;
    void GetTrafficInformation(std::uint32_t msgIdIn, void* context) override;

    // TrafficUpdate reports only changes. ErrorInformation is a state, so it has a current value.
    void subscribeTrafficUpdate() override { m_IsFollowed = true; }
    void unsubscribeTrafficUpdate() override { m_IsFollowed = false; }
    void subscribeErrorInformation() override;
    void unsubscribeErrorInformation() override {}

    bool addListener(IListener* listener) override;
    bool removeListener(IListener* listener) override;

private:
    IListener* m_Library = nullptr;  // receives outcomes and values; valid from addListener to removeListener
    std::uint32_t m_LastClient = 0;
    std::set<std::uint32_t> m_Clients;
    bool m_IsFollowed = false;
};

}  // namespace sample
