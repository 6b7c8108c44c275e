#include <BusinessLogic.h>
#include <gtest/gtest.h>

namespace sample {
namespace {

const std::string Extensions = "com.corvane.navigation.VicsOnHorizon";
const std::string Update = "qo.iface.adaptor.jsonws.Interface.UpdateInterface";

// One listens as the business logic does, the other connects as an application does; both speak the same protocol.
class BusinessLogicTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(server.listen());
        client.connectTo("ws://127.0.0.1:" + std::to_string(server.port()));
        ASSERT_NE(0u, atServer = server.waitForConnection());
        ASSERT_NE(0u, atClient = client.waitForInterface(Lifecycle));
    }

    Answer call(const char* operation, const Json::Value& args = {}) {
        return client.call(atClient, Lifecycle + operation, args).get();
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

    server.onRequest(Lifecycle + ".Stop", [&](const Message& request) { server.refuse(request, "Busy"); });
    const Answer refused = call(".Stop");
    EXPECT_EQ(Answer::CustomError, refused.kind);
    EXPECT_EQ(refused.value, "Busy");

    // Nobody answers at first; then the wrong call is answered, and at last the right one, twice.
    server.onRequest(Lifecycle + ".Stop", [](const Message&) {});
    std::future<Answer> late = client.call(atClient, Lifecycle + ".Stop");
    const Message request = server.waitForMessage("request", Lifecycle + ".Stop").value();  // the refused one
    EXPECT_EQ(request.text, R"({"args":null,"component":"DuvodarUD","method":"com.corvane.navigation.Lifecycle.Stop",)"
                            R"("token":3,"type":"request"})"
                            "\n");
    server.answer(request);
    const Message unanswered = server.waitForMessage("request", Lifecycle + ".Stop").value();
    server.fail(unanswered, "GeneralError");
    server.answer(unanswered);
    EXPECT_EQ(Answer::BuiltinError, late.get().kind);
    EXPECT_TRUE(client.waitForMessage("result", Lifecycle + ".Stop"));
}

TEST_F(BusinessLogicTest, RemembersWhatItIsToldAndTellsWhoRegistered) {
    client.registerSignal(atClient, Lifecycle + ".NotifyWindowModeChange", true);
    const Message first = client.waitForMessage("signal", Lifecycle + ".NotifyWindowModeChange").value();
    EXPECT_TRUE(first.json["invalid"].asBool());

    const Json::Value mode = parse(R"({"windowId": "WINDOWID_MAIN", "windowMode": "WINDOWMODE_TOP_HALF"})");
    EXPECT_EQ(Answer::Result, call(".SetWindowMode", mode).kind);
    const Message second = client.waitForMessage("signal", Lifecycle + ".NotifyWindowModeChange").value();
    EXPECT_EQ(mode, second.json["args"]);
    EXPECT_EQ(call(".GetWindowMode", mode).value["windowMode"], "WINDOWMODE_TOP_HALF");

    client.registerSignal(atClient, Lifecycle + ".NotifyWindowModeChange");
    EXPECT_EQ(client.waitForMessage("error", Lifecycle + ".NotifyWindowModeChange")->json["builtinError"],
              "AlreadyRegistered");
    server.cancelSignal(Lifecycle + ".NotifyWindowModeChange");
    EXPECT_EQ(client.waitForMessage("error", Lifecycle + ".NotifyWindowModeChange")->json["builtinError"],
              "RegistrationCancelled");
    client.unregisterSignal(atClient, Lifecycle + ".NotifyWindowModeChange");
    EXPECT_EQ(client.waitForMessage("error", Lifecycle + ".NotifyWindowModeChange")->json["builtinError"],
              "NotRegistered");
}

TEST_F(BusinessLogicTest, LetsAnInterfaceVanishAndReappear) {
    ASSERT_TRUE(server.waitForMessage("register", Update));
    server.setAvailable(Lifecycle, false);
    ASSERT_TRUE(client.waitForMessage("signal", Update));
    EXPECT_EQ(0u, client.waitForInterface(Lifecycle, std::chrono::milliseconds(0)));
    EXPECT_EQ(call(".GetVersion").value, "NotProcessed");
    server.setAvailable(Lifecycle, true);
    EXPECT_EQ(atClient, client.waitForInterface(Lifecycle));
}

TEST_F(BusinessLogicTest, CallsWhatTheOtherSideServes) {
    ASSERT_TRUE(client.waitForMessage("register", Update));
    client.serve(Extensions, parse(R"({"operations": {"ClientRegister": {"result": {"clientId": 7}}}})"));
    ASSERT_EQ(atServer, server.waitForInterface(Extensions));
    EXPECT_EQ(7, server.call(atServer, Extensions + ".ClientRegister").get().value["clientId"].asInt());
}

TEST_F(BusinessLogicTest, EndsPendingCallsWithTheConnectionAndIsFoundAgain) {
    server.onRequest(Lifecycle + ".Stop", [&](const Message& request) { server.drop(request.connection); });
    server.onRequest(Lifecycle + ".ApplySettings",
                     [&](const Message& request) { server.disconnect(request.connection); });
    for (const char* operation : {".Stop", ".ApplySettings"}) {
        EXPECT_EQ(Answer::ConnectionLost, call(operation).kind);
        EXPECT_TRUE(server.waitForClose(atServer));
        ASSERT_NE(0u, atServer = server.waitForConnection());
        ASSERT_NE(0u, atClient = client.waitForInterface(Lifecycle));
    }
    const std::uint16_t port = server.port();
    server.stop();
    EXPECT_TRUE(client.waitForClose(atClient));
    ASSERT_TRUE(server.listen(port));
    ASSERT_NE(0u, atClient = client.waitForInterface(Lifecycle));
    EXPECT_EQ(Answer::Result, call(".GetVersion").kind);
    EXPECT_FALSE(client.listen(port));
}

TEST_F(BusinessLogicTest, AnswersWhatItCannotUseAndGoesOn) {
    const std::string deep(2000, '[');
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
    EXPECT_EQ(Answer::Result, call(".GetVersion").kind);
}

}  // namespace
}  // namespace sample
