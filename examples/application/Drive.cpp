/*
 * Moves the drive from one library callback to the next: destination, route, guidance, arrival.
 * `run` adds this object as a listener to all four navigation objects and then sleeps, while the
 * callbacks make the next call each time the last one has its result. `end` stores the outcome
 * under the mutex and wakes `run`, which removes the listeners before it returns.
 */
#include "Drive.h"

#include "Say.h"

#include <utility>

namespace sample {
namespace {

using namespace navigation;

// Gives the middle of the sentence that `onNextManeuverInfosChanged` prints. With 300 m and
// TURN_LEFT into Quay Street, that is "In 300 m, turn left into Quay Street."
std::string toText(const GuidanceInfos::NextManeuverInfos& maneuver) {
    switch (maneuver.nextManeuverSymbolInfo.symbolIndex) {
        case GuidanceInfos::ManeuverSymbol::TURN_LEFT:
            return "turn left into " + maneuver.turnToStreets;
        case GuidanceInfos::ManeuverSymbol::TURN_RIGHT:
            return "turn right into " + maneuver.turnToStreets;
        case GuidanceInfos::ManeuverSymbol::DEST_REACHED_RIGHT:
            return "the destination is on your right";
        default:
            return "follow " + maneuver.turnToStreets;
    }
}

}  // namespace

Drive::Drive(qo::sdk::DuvodarUD& sdk, LocationInfos::ExternalLocation destination)
    : m_Destination(std::move(destination)),
      m_LocationInput(sdk.getLocationInput()),
      m_Routing(sdk.getRouting()),
      m_Guidance(sdk.getGuidance()),
      m_Position(sdk.getPosition()) {}

std::string Drive::run(std::chrono::seconds patience) {
    // The calls below would dereference an empty pointer. No listener has been added yet, so
    // returning here leaves nothing to undo.
    if (!m_LocationInput || !m_Routing || !m_Guidance || !m_Position) {
        return "the deploy script has to list LocationInput, Routing, Guidance and Position";
    }
    m_LocationInput->addListener(this);
    m_Routing->addListener(this);
    m_Guidance->addListener(this);
    m_Position->addListener(this);

    std::string outcome = waitForTheEnd(patience);

    // Each object's callbacks use the other objects, so remove all listeners before any object is released.
    m_LocationInput->removeListener(this);
    m_Routing->removeListener(this);
    m_Guidance->removeListener(this);
    m_Position->removeListener(this);
    return outcome;
}

void Drive::onAvailable(LocationInput* /*locationInput*/) {
    beginWhenAllAreAvailable();
}

// Subscribes before counting down, because the count may reach zero here and start the drive,
// whose route result arrives through these attributes.
void Drive::onAvailable(Routing* routing) {
    routing->subscribeRouteCalculationSuccess();
    routing->subscribeRouteCalculationErrorInfo();
    beginWhenAllAreAvailable();
}

void Drive::onAvailable(Guidance* guidance) {
    guidance->subscribeDistanceToDestination();
    guidance->subscribeNextManeuverInfos();
    guidance->subscribeFinalDestinationReached();
    beginWhenAllAreAvailable();
}

void Drive::onAvailable(Position* position) {
    position->subscribePositionInfo();
    beginWhenAllAreAvailable();
}

// The count goes from 4 to 0, and only the callback that brings it to 0 sets the destination. The
// decrement is atomic, so two threads can't both see 0.
void Drive::beginWhenAllAreAvailable() {
    if (--m_Awaited == 0) {
        say("sets the destination: " + m_Destination.name);
        m_LocationInput->SetLocationWithExternalLocation(m_Destination, nullptr);
    }
}

void Drive::onSetLocationWithExternalLocationAnswered(void* /*context*/) {
    say("asks for a route");
    m_Routing->StartRouteCalculation(nullptr);
}

void Drive::onRouteCalculationSuccessChanged(const std::vector<RouteInfos::RoadPreferenceSource>& /*sources*/) {
    say("starts the guidance");
    m_Guidance->StartGuidance(nullptr);
}

void Drive::onPositionInfoChanged(const PositionInfos::PositionInfo& position) {
    say("is on " + position.currentStreet + ", " + position.currentCityDistrict);
}

void Drive::onDistanceToDestinationChanged(std::uint32_t /*distanceToEnd*/, std::uint32_t currentDistanceToEnd) {
    m_RemainingDistance = currentDistanceToEnd;
}

void Drive::onNextManeuverInfosChanged(const GuidanceInfos::NextManeuverInfos& maneuver) {
    say("    \"In " + std::to_string(maneuver.distanceManeuver) + " m, " + toText(maneuver) + ".\" " +
        std::to_string(m_RemainingDistance) + " m to go");
}

// The drive isn't over yet: `end` gets its empty text, which means success, from the answer to
// StopGuidance.
void Drive::onFinalDestinationReachedChanged(bool isReached) {
    if (isReached) {
        say("has arrived at " + m_Destination.name + ", and stops the guidance");
        m_Guidance->StopGuidance(nullptr);
    }
}

void Drive::end(const std::string& failure) {
    const std::lock_guard lock(m_Mutex);
    if (!m_Outcome) {
        m_Outcome = failure;
        m_Ended.notify_one();
    }
}

// The predicate also sees an outcome stored before the wait began. On a timeout, the count picks
// the reason: with one object still missing it is 1, so the navigation isn't available.
std::string Drive::waitForTheEnd(std::chrono::seconds patience) {
    std::unique_lock lock(m_Mutex);
    m_Ended.wait_for(lock, patience, [this] { return m_Outcome.has_value(); });
    return m_Outcome.value_or(m_Awaited > 0 ? "the navigation isn't available" : "the drive didn't end in time");
}

}  // namespace sample
