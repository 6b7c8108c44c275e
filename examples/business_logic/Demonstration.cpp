#include "Demonstration.h"

#include <iostream>

namespace sample {
namespace {

const std::string Traffic = "com.corvane.navigation.VicsOnHorizon";

bool complain(const std::string& text) {
    std::cerr << "[business logic] gives up: " << text << std::endl;
    return false;
}

void tellWhatIsAsked(BusinessLogic& self) {
    self.onRequest(Lifecycle + ".GetVersion", [&](const Message& request) {
        say("is asked for its version, and answers");
        self.answer(request);
    });
    self.onRequest(Lifecycle + ".SetLanguage", [&](const Message& request) {
        say("is told to speak " + request.json["args"]["languageCodeHMI"].asString() + ", and tells all who listen");
        self.answer(request);
    });
}

bool serveTheApplication(BusinessLogic& self) {
    if (!self.waitForConnection()) {
        return complain("no application has connected");
    }
    say("is connected to an application");
    for (const char* operation : {".GetVersion", ".SetLanguage"}) {
        if (!self.waitForMessage("request", Lifecycle + operation)) {
            return complain("the application hasn't called Lifecycle" + std::string(operation));
        }
    }
    if (!self.waitForMessage("register", Lifecycle + ".StateOfOperation")) {
        return complain("the application hasn't subscribed to the state of operation");
    }
    say("has started to navigate: the state of operation changes to STARTED");
    self.emitSignal(Lifecycle + ".StateOfOperation", parse(R"({"stateOfOperation": "STARTED"})"));
    return true;
}

bool useTheApplication(BusinessLogic& self) {
    const Connection application = self.waitForInterface(Traffic);
    if (!application) {
        return complain("the application doesn't offer VicsOnHorizon");
    }
    say("registers at the application's traffic information, VicsOnHorizon");
    const Answer registered = self.call(application, Traffic + ".ClientRegister").get();
    if (registered.kind != Answer::Result) {
        return complain("the application hasn't let it register");
    }
    const Json::Value clientId = registered.value["clientId"];
    say("is client " + clientId.asString() + " there, and asks for the traffic on map tile 7");
    self.registerSignal(application, Traffic + ".TrafficUpdate");
    Json::Value scope = parse(R"({"addTiles": [7], "removeTiles": []})");
    scope["clientId"] = clientId;
    if (self.call(application, Traffic + ".SetUpdateScope", scope).get().kind != Answer::Result) {
        return complain("the application hasn't taken the map tile");
    }
    if (!self.waitForMessage("signal", Traffic + ".TrafficUpdate")) {
        return complain("the application hasn't reported the traffic");
    }
    say("has got the traffic on map tile 7");
    return true;
}

bool goAwayAndComeBack(BusinessLogic& self, const std::function<bool()>& appear) {
    say("goes away for a moment");
    self.stop();
    if (!appear()) {
        return false;
    }
    const Connection application = self.waitForConnection();
    if (!application || !self.waitForMessage("request", Lifecycle + ".GetVersion")) {
        return complain("the application hasn't found it again");
    }
    if (!self.waitForClose(application)) {
        return complain("the application hasn't finished");
    }
    say("sees the application leave, and ends");
    return true;
}

}  // namespace

void say(const std::string& text) {
    std::cout << "[business logic] " << text << std::endl;
}

bool demonstrate(BusinessLogic& self, const std::function<bool()>& appear) {
    tellWhatIsAsked(self);
    return appear() && serveTheApplication(self) && useTheApplication(self) && goAwayAndComeBack(self, appear);
}

}  // namespace sample
