/*
 * Runs two BusinessLogic objects in one process and lets them talk over a WebSocket on the
 * loopback address. A test acts on one side, then checks what the other side received or what came
 * back as an Answer. SetUp leaves both connection numbers ready, and a test that cuts the
 * connection must fetch new ones before it calls again. Messages arrive in their own time, so a
 * test waits for one before it relies on its effect. Both sides collect complaints about messages
 * that break the protocol, and takeComplaints hands them over and clears the list.
 */
#include "Awaited.h"

#include <BusinessLogic.h>
#include <Examples.h>
#include <gmock/gmock.h>

namespace sample {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Served by the application, so here by the client; the server is the one that calls it.
const std::string Extensions = "com.corvane.navigation.VicsOnHorizon";
// Each side registers for this signal at the other, to learn when an interface comes or goes.
const std::string Update = "qo.iface.adaptor.jsonws.Interface.UpdateInterface";

// One listens as the business logic does, the other connects as an application does; both speak the same protocol.
class BusinessLogicTest : public testing::Test {
protected:
    // Listens before it reads the port, which goes into the client's URL. A fatal failure here
    // makes GoogleTest skip the test's body, so a test can count on two connection numbers other
    // than 0. The last wait ensures that the client knows Lifecycle before the first call.
    void SetUp() override {
        ASSERT_TRUE(server.listen());
        client.connectTo("ws://127.0.0.1:" + std::to_string(server.port()));
        ASSERT_NE(0u, atServer = server.waitForConnection());
        ASSERT_NE(0u, atClient = client.waitForInterface(Lifecycle));
    }

    // The operation is appended to the interface's name, so it must start with a dot: ".Stop"
    // gives "com.corvane.navigation.Lifecycle.Stop". Without args a JSON null is sent.
    Answer call(const char* operation, const Json::Value& args = {}) {
        return awaited(client.call(atClient, Lifecycle + operation, args), operation);
    }

    BusinessLogic server;
    BusinessLogic client;
    Connection atServer = 0;  // the one connection, as each side names it
    Connection atClient = 0;
};

TEST_F(BusinessLogicTest, AnswersRefusesAndFailsAsItsUserWants) {
    const Answer version = call(".GetVersion");
    EXPECT_EQ(Answer::Result, version.kind);
    EXPECT_EQ(3, version.value["apiVersion"]["MajorNum"].asInt());

    // Without a handler the server answers by itself, as it did for GetVersion. onRequest replaces
    // that for one method, and a later onRequest for the same method replaces the handler.
    server.onRequest(Lifecycle + ".Stop", [&](const Message& request) { server.refuse(request, "Busy"); });
    const Answer refused = call(".Stop");
    EXPECT_EQ(Answer::CustomError, refused.kind);
    EXPECT_EQ(refused.value, "Busy");

    // Nobody answers at first; then the wrong call is answered, and at last the right one, twice.
    server.onRequest(Lifecycle + ".Stop", [](const Message&) {});
    std::future<Answer> late = client.call(atClient, Lifecycle + ".Stop");
    const Message request = server.waitForMessage("request", Lifecycle + ".Stop").value();  // the refused one
    // The whole text is compared, so this pins the form on the wire: null arguments are sent as
    // such, the keys come in alphabetical order, and a line break ends the message.
    EXPECT_EQ(request.text, R"({"args":null,"component":"DuvodarUD","method":"com.corvane.navigation.Lifecycle.Stop",)"
                            R"("token":3,"type":"request"})"
                            "\n");
    // This request has been refused already, and its token isn't that of the open call. If replies
    // were matched by method alone, late would end here with Result instead of BuiltinError.
    server.answer(request);
    const Message unanswered = server.waitForMessage("request", Lifecycle + ".Stop").value();
    server.fail(unanswered, "GeneralError");
    // fail has settled the call, so this reply finds nothing open and must change nothing. The
    // wait for a result below shows that a surplus reply does reach the client.
    server.answer(unanswered);
    EXPECT_EQ(Answer::BuiltinError, awaited(std::move(late), "Stop").kind);
    EXPECT_TRUE(client.waitForMessage("result", Lifecycle + ".Stop"));
}

TEST_F(BusinessLogicTest, RemembersWhatItIsToldAndTellsWhoRegistered) {
    // With true a signal comes at once, although no mode has been set yet; that is why it is
    // marked as invalid.
    client.registerSignal(atClient, Lifecycle + ".NotifyWindowModeChange", true);
    const Message first = client.waitForMessage("signal", Lifecycle + ".NotifyWindowModeChange").value();
    EXPECT_TRUE(first.json["invalid"].asBool());

    const Json::Value mode = parse(R"({"windowId": "WINDOWID_MAIN", "windowMode": "WINDOWMODE_TOP_HALF"})");
    // The setter's arguments become the attribute's value, so the signal carries the same record.
    // The getter then finds the mode by its windowId.
    EXPECT_EQ(Answer::Result, call(".SetWindowMode", mode).kind);
    const Message second = client.waitForMessage("signal", Lifecycle + ".NotifyWindowModeChange").value();
    EXPECT_EQ(mode, second.json["args"]);
    EXPECT_EQ(call(".GetWindowMode", parse(R"({"windowId": "WINDOWID_MAIN"})")).value["windowMode"],
              "WINDOWMODE_TOP_HALF");

    // Three errors follow the state of one registration: a second one is refused and leaves the
    // first in place, the server then cancels that, and so nothing is left to unregister.
    client.registerSignal(atClient, Lifecycle + ".NotifyWindowModeChange");
    EXPECT_EQ(client.waitForMessage("error", Lifecycle + ".NotifyWindowModeChange").value().json["builtinError"],
              "AlreadyRegistered");
    server.cancelSignal(Lifecycle + ".NotifyWindowModeChange");
    EXPECT_EQ(client.waitForMessage("error", Lifecycle + ".NotifyWindowModeChange").value().json["builtinError"],
              "RegistrationCancelled");
    client.unregisterSignal(atClient, Lifecycle + ".NotifyWindowModeChange");
    EXPECT_EQ(client.waitForMessage("error", Lifecycle + ".NotifyWindowModeChange").value().json["builtinError"],
              "NotRegistered");
}

TEST_F(BusinessLogicTest, LetsAnInterfaceVanishAndReappear) {
    // Without this wait the interface could vanish before the client has asked to be told, and the
    // signal below might not come.
    ASSERT_TRUE(server.waitForMessage("register", Update));
    server.setAvailable(Lifecycle, false);
    ASSERT_TRUE(client.waitForMessage("signal", Update));
    // The signal has arrived, so the client must know by now and gets no time to wait. Only the
    // interface is gone: the call gets an error reply instead of ConnectionLost, and the
    // connection has the same number afterwards.
    EXPECT_EQ(0u, client.waitForInterface(Lifecycle, std::chrono::milliseconds(0)));
    EXPECT_EQ(call(".GetVersion").value, "NotProcessed");
    server.setAvailable(Lifecycle, true);
    EXPECT_EQ(atClient, client.waitForInterface(Lifecycle));
}

TEST_F(BusinessLogicTest, CallsWhatTheOtherSideServesAndChecksWhatComesBack) {
    ASSERT_TRUE(client.waitForMessage("register", Update));
    // The JSON says what the client answers and sends by itself. clientId 7 is valid, while 65536
    // is one above the largest uint16, 65535, and draws a complaint once the server registers for
    // the attribute.
    client.serve(Extensions, parse(R"({"operations": {"ClientRegister": {"result": {"clientId": 7}}},
                                       "attributes": {"ErrorInformation": {"ErrorFlag": 65536}}})"));
    ASSERT_EQ(atServer, server.waitForInterface(Extensions));
    const std::string method = Extensions + ".ClientRegister";
    EXPECT_EQ(7, awaited(server.call(atServer, method), method).value["clientId"].asInt());
    EXPECT_THAT(server.takeComplaints(), IsEmpty());

    server.registerSignal(atServer, Extensions + ".ErrorInformation", true);
    // The two handlers give wrong replies in turn: first a record without its clientId, then an
    // error name that the operation doesn't have.
    client.onRequest(method, [&](const Message& request) { client.answer(request, Json::objectValue); });
    awaited(server.call(atServer, method), method);
    client.onRequest(method, [&](const Message& request) { client.refuse(request, "Busy"); });
    awaited(server.call(atServer, method), method);
    // Complaints are listed in the order of the messages; the signal is first, because its
    // registration was sent before both calls. Reading them right after the last answer relies on
    // a complaint being noted before the answer is handed over.
    EXPECT_THAT(server.takeComplaints(),
                ElementsAre(Extensions + ".ErrorInformation.ErrorFlag: 65536 is not a valid uint16",
                            method + ".result: 'clientId' is missing",
                            method + R"(.error: "Busy" is not a valid VicsOnHorizon::ClientRegisterErr)"));
}

TEST_F(BusinessLogicTest, AnswersEveryOperationAndSendsEveryAttributeAsTheProtocolSays) {
    server.serveAll();
    Examples examples;
    std::vector<std::string> signals;
    for (const Interface& interface : protocol()) {
        // The client stands for the application here, so it can't ask the server for what the
        // application itself serves.
        if (interface.isServedByApplication) {
            continue;
        }
        for (const Attribute& attribute : interface.attributes) {
            signals.push_back(interface.name + '.' + attribute.name);
            client.registerSignal(atClient, signals.back());
        }
        for (const Operation& operation : interface.operations) {
            const std::string method = interface.name + '.' + operation.name;
            ASSERT_EQ(Answer::Result, awaited(client.call(atClient, method, examples.one(operation.args)), method).kind)
                << method;
        }
    }
    // Messages on one connection keep their order, so when the last registration has arrived, the
    // others have, too. The server must not send its examples earlier, since signals go to those
    // who have registered.
    ASSERT_TRUE(server.waitForMessage("register", signals.back()));
    server.emitExamples();
    for (const std::string& signal : signals) {
        ASSERT_TRUE(client.waitForMessage("signal", signal)) << signal;
    }
    EXPECT_THAT(client.takeComplaints(), IsEmpty());
}

TEST_F(BusinessLogicTest, RejectsArgumentsThatAreAgainstTheProtocol) {
    server.serveAll();
    // The complaint is what follows the full method name and ".args": the row with 32768 expects
    // "com.corvane.navigation.Position.SeekTripReplay.args.seekValue: 32768 is not a valid int16".
    // The two seekValue rows lie just outside the range of -32768 to 32767, and 1.0 is refused
    // because it is written as a real number.
    const struct {
        std::string method;
        const char* args;
        const char* complaint;
    } cases[] = {
        {"Lifecycle.Stop", R"({"now": true})", ": 'now' is unknown"},
        {"Lifecycle.SetDateFormat", "{}", ": 'dateFormat' is missing"},
        {"Lifecycle.SetDateFormat", "null", ": null is not a valid record"},
        {"Lifecycle.SetDistanceUnit", R"({"distanceUnit": "METRES"})",
         R"(.distanceUnit: "METRES" is not a valid InfoTypes::DistanceUnit)"},
        {"Position.SeekTripReplay", R"({"seekValue": -32769})", ".seekValue: -32769 is not a valid int16"},
        {"Position.SeekTripReplay", R"({"seekValue": 32768})", ".seekValue: 32768 is not a valid int16"},
        {"Position.SetDemoSpeed", R"({"demoSpeed": 1.0})", ".demoSpeed: 1.0 is not a valid uint32"},
        {"Guidance.SetRerouteOption", R"({"isReroute": 1})", ".isReroute: 1 is not a valid bool"},
        {"Guidance.RequestDistanceTraveTimeList", R"({"Distancelist": [1, -1]})",
         ".Distancelist[1]: -1 is not a valid uint32"},
    };
    for (const auto& wrong : cases) {
        const std::string method = "com.corvane.navigation." + wrong.method;
        // The caller learns only that its arguments were refused; the details stay with the
        // server. Since takeComplaints empties the list, each row sees just its own line.
        EXPECT_EQ(awaited(client.call(atClient, method, parse(wrong.args)), method).value, "InvalidArguments");
        EXPECT_THAT(server.takeComplaints(), ElementsAre(method + ".args" + wrong.complaint));
    }
}

TEST(ExamplesTest, ShowEveryChoiceAndTellFlagsApart) {
    const Type flag{Type::Bool, "bool", 0, {}, {}};
    const Type colour{Type::Enumeration, "Colour", 0, {}, {"RED", "GREEN", "BLUE"}};
    const Type either{Type::Variant, "Either", 0, {{"flag", &flag}, {"colour", &colour}}, {}};
    std::set<std::string> choices;
    // A variant's value is an object with the key of the chosen member. A colour therefore gives
    // its own name, and a flag, which lacks that key, gives the default "a flag".
    for (const Json::Value& value : Examples().enough(either)) {
        choices.insert(value.get("colour", "a flag").asString());
    }
    EXPECT_THAT(choices, ElementsAre("BLUE", "GREEN", "RED", "a flag"));

    const Type flags{Type::Record, "Flags", 0, {{"a", &flag}, {"b", &flag}, {"c", &flag}, {"d", &flag}}, {}};
    const std::vector<Json::Value> values = Examples().enough(flags);
    // A flag's history is its value in each example in turn. The all-false history is there from
    // the start, so a flag that is never true fails just like one that equals another. Five
    // different histories need at least three examples, since two allow only four.
    std::set<std::vector<bool>> histories{std::vector<bool>(values.size(), false)};
    for (const Member& member : flags.members) {
        std::vector<bool> history;
        for (const Json::Value& value : values) {
            history.push_back(value[member.name].asBool());
        }
        EXPECT_TRUE(histories.insert(history).second) << member.name;
    }
}

TEST_F(BusinessLogicTest, EndsPendingCallsWithTheConnectionAndIsFoundAgain) {
    // Both handlers end the connection while their request is still open, each in another way; to
    // the caller the two look alike.
    server.onRequest(Lifecycle + ".Stop", [&](const Message& request) { server.drop(request.connection); });
    server.onRequest(Lifecycle + ".ApplySettings",
                     [&](const Message& request) { server.disconnect(request.connection); });
    for (const char* operation : {".Stop", ".ApplySettings"}) {
        EXPECT_EQ(Answer::ConnectionLost, call(operation).kind);
        EXPECT_TRUE(server.waitForClose(atServer));
        // The client connects again by itself. Both numbers must be fetched anew, or the next
        // round would call over a closed connection.
        ASSERT_NE(0u, atServer = server.waitForConnection());
        ASSERT_NE(0u, atClient = client.waitForInterface(Lifecycle));
    }
    // The client goes back to the URL from SetUp, so the server must return on the same port.
    const std::uint16_t port = server.port();
    server.stop();
    EXPECT_TRUE(client.waitForClose(atClient));
    ASSERT_TRUE(server.listen(port));
    ASSERT_NE(0u, atClient = client.waitForInterface(Lifecycle));
    EXPECT_EQ(Answer::Result, call(".GetVersion").kind);
    EXPECT_FALSE(client.listen(port));
}

TEST_F(BusinessLogicTest, AnswersWhatItCannotUseAndGoesOn) {
    // Nested far deeper than JsonCpp's reader accepts by default. It throws at its limit of 1000
    // levels instead of returning false, and that has to end in an error message as well.
    const std::string deep(2000, '[');
    // The name is the method or signal that the error refers to; it is empty where the text yields
    // none.
    const struct {
        std::string text;
        std::string name;
        const char* error;
    } cases[] = {
        {"{", "", "MalformedMessage"},
        {"[1]", "", "MalformedMessage"},
        {deep, "", "MalformedMessage"},
        {R"({"type": ["request"]})", "", "MalformedMessage"},
        {R"({"type": "question"})", "", "UnsupportedMessageType"},
        {R"({"type": "request", "method": "Stop"})", "Stop", "InvalidMethod"},
        {R"({"type": "request", "method": "Nobody.Stop", "token": "x"})", "Nobody.Stop", "InvalidMethod"},
        {R"({"type": "register", "signal": "Nobody.Stopped"})", "Nobody.Stopped", "InvalidSignal"},
        {R"({"type": "request", "component": "DuvodarUD",
             "method": "com.corvane.navigation.Lifecycle.SetDateFormat", "args": {"dateFormat": 1}})",
         Lifecycle + ".SetDateFormat", "InvalidArguments"},
    };
    for (const auto& wrong : cases) {
        client.sendText(atClient, wrong.text);
        const auto error = client.waitForMessage("error", wrong.name);
        ASSERT_TRUE(error) << wrong.text;
        EXPECT_EQ(error->json["builtinError"], wrong.error) << wrong.text;
    }
    // All rows went over one connection, and it still works: bad input costs an error message, not
    // the connection.
    EXPECT_EQ(Answer::Result, call(".GetVersion").kind);
}

}  // namespace
}  // namespace sample
