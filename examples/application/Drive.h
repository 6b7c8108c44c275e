#pragma once

#include <qo/sdk/DuvodarUD.h>
#include <qo/sdk/com/corvane/navigation/Guidance.h>
#include <qo/sdk/com/corvane/navigation/LocationInput.h>
#include <qo/sdk/com/corvane/navigation/Position.h>
#include <qo/sdk/com/corvane/navigation/Routing.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace sample {

namespace navigation = qo::sdk::com::corvane::navigation;

/// Runs one drive: sets the destination, requests a route, and follows the guidance to the end. Each step starts in the
/// callback that completes the previous one. Any failure ends the drive.
///
/// The deploy script puts all four objects on one agent (a thread of the library), so their callbacks run one at a
/// time. Only `onAvailable` may also be called on the thread of `run`.
class Drive final : private navigation::LocationInput::IListener,
                    private navigation::Routing::IListener,
                    private navigation::Guidance::IListener,
                    private navigation::Position::IListener {
public:
    /// The library must already be started.
    Drive(qo::sdk::DuvodarUD& sdk, navigation::LocationInfos::ExternalLocation destination);

    /// Waits for the navigation, and runs the drive. Returns an empty string on arrival, or else the reason for the
    /// failure. Call it only once.
    std::string run(std::chrono::seconds patience);

private:
    // 1. The navigation becomes available. A call made before that would get no outcome.
    void onAvailable(navigation::LocationInput* locationInput) override;
    void onAvailable(navigation::Routing* routing) override;
    void onAvailable(navigation::Guidance* guidance) override;
    void onAvailable(navigation::Position* position) override;
    void beginWhenAllAreAvailable();

    // 2. The destination is set, and the route is calculated.
    void onSetLocationWithExternalLocationAnswered(void* context) override;
    void onRouteCalculationSuccessChanged(const std::vector<navigation::RouteInfos::RoadPreferenceSource>&) override;

    // 3. On the way.
    void onPositionInfoChanged(const navigation::PositionInfos::PositionInfo& position) override;
    void onDistanceToDestinationChanged(std::uint32_t distanceToEnd, std::uint32_t currentDistanceToEnd) override;
    void onNextManeuverInfosChanged(const navigation::GuidanceInfos::NextManeuverInfos& maneuver) override;

    // 4. The arrival.
    void onFinalDestinationReachedChanged(bool isReached) override;
    void onStopGuidanceAnswered(void*) override { end({}); }

    // A call may be refused, or released (ended without an answer).
    void onSetLocationWithExternalLocationRefused(void*) override { end("the destination was refused"); }
    void onSetLocationWithExternalLocationReleased(void*) override { end("the destination got no answer"); }
    void onStartRouteCalculationRefused(void*) override { end("the route calculation was refused"); }
    void onStartRouteCalculationReleased(void*) override { end("the route calculation got no answer"); }
    void onStartGuidanceRefused(void*) override { end("starting the guidance was refused"); }
    void onStartGuidanceReleased(void*) override { end("starting the guidance got no answer"); }
    void onStopGuidanceRefused(void*) override { end("stopping the guidance was refused"); }
    void onStopGuidanceReleased(void*) override { end("stopping the guidance got no answer"); }

    // The answer to StartRouteCalculation only acknowledges the call. The result arrives in an attribute.
    void onRouteCalculationErrorInfoChanged(navigation::RouteInfos::CalculationErrorCode) override {
        end("there is no route");
    }

    // The navigation may end a subscription, or go away. A long-running application would subscribe again.
    void onRouteCalculationSuccessClosed() override { end("routes are no longer reported"); }
    void onRouteCalculationErrorInfoClosed() override { end("route errors are no longer reported"); }
    void onPositionInfoClosed() override { end("the position is no longer reported"); }
    void onDistanceToDestinationClosed() override { end("the distance is no longer reported"); }
    void onNextManeuverInfosClosed() override { end("maneuvers are no longer reported"); }
    void onFinalDestinationReachedClosed() override { end("the arrival is no longer reported"); }
    void onUnavailable(navigation::LocationInput*) override { end("LocationInput became unavailable"); }
    void onUnavailable(navigation::Routing*) override { end("Routing became unavailable"); }
    void onUnavailable(navigation::Guidance*) override { end("Guidance became unavailable"); }
    void onUnavailable(navigation::Position*) override { end("Position became unavailable"); }

    /// Makes `run` return. Only the first call has an effect.
    void end(const std::string& failure);
    std::string waitForTheEnd(std::chrono::seconds patience);

    /// An object from a getter must be released, never deleted.
    struct Release {
        template <class Interface>
        void operator()(Interface* object) const {
            object->release();
        }
    };

    const navigation::LocationInfos::ExternalLocation m_Destination;
    const std::unique_ptr<navigation::LocationInput, Release> m_LocationInput;
    const std::unique_ptr<navigation::Routing, Release> m_Routing;
    const std::unique_ptr<navigation::Guidance, Release> m_Guidance;
    const std::unique_ptr<navigation::Position, Release> m_Position;

    std::atomic<int> m_Awaited{4};          // how many of these objects aren't available yet
    std::uint32_t m_RemainingDistance = 0;  // in metres; used only on the agent's thread

    std::mutex m_Mutex;  // guards the outcome
    std::condition_variable m_Ended;
    std::optional<std::string> m_Outcome;
};

}  // namespace sample
