/*
 * Acts out a scripted drive against a connected application, from the destination to the arrival.
 * demonstrate takes over the script's four requests, opens the connection, and then runs plan and
 * guide on the calling thread. Both alternate between waiting for the application's next message
 * and answering it or emitting signals. awaitMessage and resultOf turn a timeout or a protocol
 * violation into an exception, which demonstrate turns into a printed reason and false.
 */
#include "Demonstration.h"

#include <iostream>
#include <stdexcept>
#include <thread>

namespace sample {
namespace {

const std::string Guidance = "com.corvane.navigation.Guidance";
const std::string Position = "com.corvane.navigation.Position";
const std::string Routing = "com.corvane.navigation.Routing";
const std::string Traffic = "com.corvane.navigation.VicsOnHorizon";

const std::string SetDestination = "com.corvane.navigation.LocationInput.SetLocationWithExternalLocation";
// Built from a constant above, so it must stay below it: within a file, such objects are
// initialised in the order of their definitions.
const std::string CalculateRoute = Routing + ".StartRouteCalculation";
const std::string StartGuidance = Guidance + ".StartGuidance";
const std::string StopGuidance = Guidance + ".StopGuidance";

struct Leg {
    const char* street;
    const char* district;
    unsigned length;  // in metres
    const char* maneuver;
    const char* nextStreet;
};

// A leg's nextStreet is the street of the leg after it, and is empty at the destination. The
// lengths add up to 400 + 1900 + 300 = 2600 m.
constexpr Leg Route[] = {{"Mill Lane", "Old Town", 400, "TURN_RIGHT", "Ring Road"},
                         {"Ring Road", "Northfield", 1900, "TURN_LEFT", "Quay Street"},
                         {"Quay Street", "Docklands", 300, "DEST_REACHED_RIGHT", ""}};

unsigned lengthOfRoute() {
    unsigned length = 0;
    for (const Leg& leg : Route) {
        length += leg.length;
    }
    return length;
}

// Ends the demonstration unless the condition holds.
void require(bool isSo, const std::string& failure) {
    if (!isSo) {
        throw std::runtime_error(failure);
    }
}

// Takes all complaints gathered since the last check, so it can also fail because of a message
// other than the one just awaited. Only the first is reported.
void requireNoComplaints(BusinessLogic& self) {
    const std::vector<std::string> complaints = self.takeComplaints();
    // The second argument is evaluated even if the condition holds, and front() requires a
    // non-empty vector.
    require(complaints.empty(), complaints.empty() ? "" : complaints.front());
}

Message awaitMessage(BusinessLogic& self, const std::string& type, const std::string& name) {
    const std::optional<Message> message = self.waitForMessage(type, name);
    // Comes before the check for a timeout, so that a violation is reported in preference to a
    // missing message.
    requireNoComplaints(self);
    require(message.has_value(), "no " + type + " arrived for " + name);
    return *message;
}

Json::Value resultOf(BusinessLogic& self, Connection application, const std::string& method,
                     const Json::Value& args = {}) {
    std::future<Answer> future = self.call(application, method, args);
    // Bounds the wait, since get() alone would block for as long as no answer arrives.
    require(future.wait_for(BusinessLogic::Patience) == std::future_status::ready, "no answer arrived for " + method);
    const Answer answer = future.get();
    requireNoComplaints(self);
    require(answer.kind == Answer::Result, method + " failed");
    return answer.value;
}

Json::Value blankStatus(const std::string& signal) {
    return blank(findAttribute(signal)->status);
}

// Returns the length of the jam on the direct route in metres, or 0 if there is none.
unsigned askForTraffic(BusinessLogic& self) {
    const Connection application = self.waitForInterface(Traffic);
    require(application != 0, "the application doesn't offer VicsOnHorizon");
    say("asks the application for the traffic on the way");
    // Registers before the scope is set, so that an update triggered by SetUpdateScope finds the
    // registration in place.
    self.registerSignal(application, Traffic + ".TrafficUpdate");
    Json::Value scope = parse(R"({"addTiles": [7], "removeTiles": []})");
    scope["clientId"] = resultOf(self, application, Traffic + ".ClientRegister")["clientId"];
    resultOf(self, application, Traffic + ".SetUpdateScope", scope);
    awaitMessage(self, "signal", Traffic + ".TrafficUpdate");

    const Json::Value traffic = resultOf(self, application, Traffic + ".GetLinkTraffic", parse(R"({"linkIds": [42]})"));
    // On a const value, a missing index or key reads as null, and null converts to 0. Empty lists
    // therefore count as no jam.
    return traffic["messagesOnLinks"][0]["messages"][0]["length"].asUInt();
}

void plan(BusinessLogic& self) {
    const Message destination = awaitMessage(self, "request", SetDestination);
    say("finds " + destination.json["args"]["externalLocation"]["name"].asString() + " on its map");
    self.answer(destination);

    // This answer only acknowledges the request. The outcome follows as a signal, once the traffic
    // is known.
    self.answer(awaitMessage(self, "request", CalculateRoute));
    const unsigned jam = askForTraffic(self);
    require(jam != 0, "the application reported no jam on the bridge");
    say("avoids a jam of " + std::to_string(jam) + " m: the route takes Ring Road, and is " +
        std::to_string(lengthOfRoute()) + " m long");
    self.emitSignal(Routing + ".RouteCalculationSuccess", blankStatus(Routing + ".RouteCalculationSuccess"));
}

// Sends the state at the start of a leg: remaining still includes the whole leg, and the maneuver
// lies leg.length ahead.
void report(BusinessLogic& self, const Leg& leg, unsigned remaining) {
    Json::Value position = blankStatus(Position + ".PositionInfo");
    position["positionInfo"]["currentStreet"] = leg.street;
    position["positionInfo"]["currentCityDistrict"] = leg.district;
    self.emitSignal(Position + ".PositionInfo", position);

    Json::Value distance;
    distance["distanceToEnd"] = lengthOfRoute();
    distance["currentDistanceToEnd"] = remaining;
    self.emitSignal(Guidance + ".DistanceToDestination", distance);

    Json::Value next = blankStatus(Guidance + ".NextManeuverInfos");
    Json::Value& maneuver = next["nextManeuverInfos"];
    maneuver["distanceManeuver"] = leg.length;
    maneuver["turnToStreets"] = leg.nextStreet;
    maneuver["nextManeuverSymbolInfo"]["symbolIndex"] = leg.maneuver;
    self.emitSignal(Guidance + ".NextManeuverInfos", next);
}

void guide(BusinessLogic& self) {
    self.answer(awaitMessage(self, "request", StartGuidance));
    // emitSignal sends only to registered peers, so the first leg has to wait for all four
    // registrations.
    for (const std::string& signal : {Position + ".PositionInfo", Guidance + ".DistanceToDestination",
                                      Guidance + ".NextManeuverInfos", Guidance + ".FinalDestinationReached"}) {
        awaitMessage(self, "register", signal);
    }
    unsigned remaining = lengthOfRoute();
    // Reports 2600, 2200 and 300 m as remaining. The last subtraction gives exactly 0, so the
    // unsigned value doesn't wrap.
    for (const Leg& leg : Route) {
        report(self, leg, remaining);
        remaining -= leg.length;
        std::this_thread::sleep_for(std::chrono::milliseconds(700));  // gives the user time to read
    }
    self.emitSignal(Guidance + ".FinalDestinationReached", parse(R"({"isFinalDestinationReached": true})"));

    const Message stop = awaitMessage(self, "request", StopGuidance);
    self.answer(stop);
    require(self.waitForClose(stop.connection), "the application didn't disconnect");
    say("sees the application disconnect, and exits");
}

}  // namespace

void say(const std::string& text) {
    std::cout << "[business logic] " + text + "\n" << std::flush;
}

bool demonstrate(BusinessLogic& self, const std::function<bool()>& appear) try {
    // Must precede appear, since a request may arrive as soon as a peer connects. Without a
    // handler it would be answered automatically, and then again by plan or guide.
    for (const std::string& method : {SetDestination, CalculateRoute, StartGuidance, StopGuidance}) {
        self.onRequest(method, [](const Message&) {});  // plan and guide answer these in turn
    }
    if (!appear()) {
        return false;
    }
    plan(self);
    guide(self);
    return true;
} catch (const std::runtime_error& failure) {
    std::cerr << "[business logic] gives up: " << failure.what() << std::endl;
    return false;
}

}  // namespace sample
