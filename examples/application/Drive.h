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

/// One drive: sets the destination, has a route calculated, and follows the guidance to the end. Each step begins in
/// the callback that ends the one before; whatever goes wrong ends the drive.
///
/// The deploy script puts all four objects on one agent, so their callbacks come one at a time. Only an `onAvailable`
/// may come on the thread of `run`.
class Drive final : private navigation::LocationInput::IListener,
                    private navigation::Routing::IListener,
                    private navigation::Guidance::IListener,
                    private navigation::Position::IListener {
public:
    /// The library has to be started.
    Drive(qo::sdk::DuvodarUD& sdk, navigation::LocationInfos::ExternalLocation destination);

    /// Waits for the navigation and drives. Returns what went wrong, or an empty text after the arrival. Call it once.
    std::string run(std::chrono::seconds patience);

private:
    // 1. The navigation appears. A call made before that would get no outcome.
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

    // A call may be refused, or released: ended without an answer.
    void onSetLocationWithExternalLocationRefused(void*) override { end("the destination was refused"); }
    void onSetLocationWithExternalLocationReleased(void*) override { end("the destination got no answer"); }
    void onStartRouteCalculationRefused(void*) override { end("the route calculation was refused"); }
    void onStartRouteCalculationReleased(void*) override { end("the route calculation got no answer"); }
    void onStartGuidanceRefused(void*) override { end("the start of the guidance was refused"); }
    void onStartGuidanceReleased(void*) override { end("the start of the guidance got no answer"); }
    void onStopGuidanceRefused(void*) override { end("the end of the guidance was refused"); }
    void onStopGuidanceReleased(void*) override { end("the end of the guidance got no answer"); }

    // The answer to StartRouteCalculation only acknowledges it. The outcome comes with an attribute.
    void onRouteCalculationErrorInfoChanged(navigation::RouteInfos::CalculationErrorCode) override {
        end("there is no route");
    }

    // The navigation may end a subscription, or go away. An application that lives on subscribes again.
    void onRouteCalculationSuccessClosed() override { end("routes aren't told any more"); }
    void onRouteCalculationErrorInfoClosed() override { end("routes aren't told any more"); }
    void onPositionInfoClosed() override { end("the position isn't told any more"); }
    void onDistanceToDestinationClosed() override { end("the distance isn't told any more"); }
    void onNextManeuverInfosClosed() override { end("manoeuvres aren't told any more"); }
    void onFinalDestinationReachedClosed() override { end("the arrival isn't told any more"); }
    void onUnavailable(navigation::LocationInput*) override { end("LocationInput has gone"); }
    void onUnavailable(navigation::Routing*) override { end("Routing has gone"); }
    void onUnavailable(navigation::Guidance*) override { end("Guidance has gone"); }
    void onUnavailable(navigation::Position*) override { end("Position has gone"); }

    /// Lets `run` return. The first end counts.
    void end(const std::string& failure);
    std::string waitForTheEnd(std::chrono::seconds patience);

    /// What a getter gives is ended with `release`, never deleted.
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

    std::atomic<int> m_Awaited{4};          // of those objects, how many aren't available yet
    std::uint32_t m_RemainingDistance = 0;  // in metres; the agent's thread alone

    std::mutex m_Mutex;  // guards the outcome
    std::condition_variable m_Ended;
    std::optional<std::string> m_Outcome;
};

}  // namespace sample
