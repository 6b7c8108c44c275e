/*
 * Checks how a service of the application is offered to peers: calls go in, answers and published
 * values come out. The fixture joins a test implementation with its own agent to the task through
 * a provider, and a sample business logic acts as the peer. The implementation records sign-ins
 * and sign-outs as events, so the tests can tell when the provider subscribes to its attributes.
 * Tests that need the configuration or another reaction to calls set it before start(), which
 * creates the provider and connects. Waits on an agent with an empty job mark the points where
 * earlier work is known to be done.
 */
#include "CountingModel.h"
#include "RawPeer.h"
#include "TestService.h"
#include "Transport.h"

#include <qo/base/config/Configuration.h>
#include <qo/iface/adaptor/jsonws/Provider.h>
#include <qo/iface/adaptor/jsonws/com/corvane/navigation/VicsOnHorizon.h>
#include <qo/iface/mgr/com/corvane/navigation/VicsOnHorizon.h>

namespace qo::iface::adaptor::jsonws {
namespace {

using com::corvane::navigation::VicsOnHorizonProvider;
using Records = mgr::com::corvane::navigation::VicsOnHorizon;

const std::string Horizon = "com.corvane.navigation.VicsOnHorizon";
const std::string ErrorInformation = Horizon + ".ErrorInformation";

// A reference into the table of the interface type, used to publish values and to end
// subscriptions of this attribute.
const comm::AttributeType& errorInformation = Records::type.attributes[Records::Attribute::ErrorInformation];

/// Answers, refuses or forgets a call, as the client's number asks for.
void serve(comm::Call call) {
    if (call.operation().name == std::string("ClientRegister")) {
        // The number 7 tells this answer apart from the 0 of a result that nobody has filled in.
        call.result<Records::ClientRegisterRes>().clientId = 7;
        call.answer();
    } else if (call.operation().name == std::string("SetUpdateScope")) {
        // Client 1 is answered and client 2 refused with an error of the interface. With another
        // number, such as 3, the call is dropped at the end of this function without a reply, and
        // the peer gets "NotProcessed".
        const auto client = call.argument<Records::SetUpdateScopeArg>().clientId;
        if (client == 1) {
            call.answer();
        } else if (client == 2) {
            *static_cast<Records::SetUpdateScopeErr*>(call.error()) = Records::SetUpdateScopeErr::ClientUnknown;
            // The error has to be filled in before this, as it is part of the refusal.
            call.refuse();
        }
    } else {
        // A refusal without details: for ClientUnregister the peer sees an error that holds
        // nothing but its token.
        call.refuse();
    }
}

/// The task connects to the business logic, which calls the application.
class ProviderTest : public Transport {
protected:
    ProviderTest() { m_Implementation->onCall = serve; }
    // The configuration is shared by the whole process, so a setting loaded by one test would
    // otherwise reach the following ones.
    ~ProviderTest() override { base::config::Configuration::clear(); }

    void start() {
        // Makes a new provider with each call, so that the second registration fails for its
        // interface and component and not for being the same object.
        const auto create = [this] {
            return Provider::create(m_Task, VicsOnHorizonProvider, m_Implementation->proxy(), sample::Component);
        };
        EXPECT_TRUE(m_Task->registerProvider(create()));
        EXPECT_FALSE(m_Task->registerProvider(create()));
        // The peer must listen before the task gets its address. The task also has a server of its
        // own, through which a test can connect a raw peer besides this one.
        ASSERT_TRUE(m_Peer.listen());
        m_Task->addWebsocketClient(urlOf(m_Peer));
        m_Task->addWebsocketServer(0);
        boot();
        ASSERT_NE(0u, m_Connection = m_Peer.waitForConnection());
    }

    void publish(std::uint16_t errorFlag) {
        m_Implementation->publish(errorInformation, Records::ErrorInformationStatus{errorFlag});
    }

    /// The next message about this operation or attribute, without what all of them have.
    Json::Value next(const char* type, const std::string& name) {
        auto message = m_Peer.waitForMessage(type, name);
        if (!message) {
            // Returned as a JSON string, so that a comparison fails and shows the word instead of
            // ending in an exception.
            return "nothing";
        }
        // Checked here once for all messages and then removed with the other common members, so
        // that expected texts hold just what differs.
        EXPECT_EQ(message->json["component"], sample::Component);
        for (const char* key : {"type", "component", "method", "signal"}) {
            message->json.removeMember(key);
        }
        return message->json;
    }

    sample::BusinessLogic m_Peer;
    sample::Connection m_Connection = 0;
    const std::shared_ptr<TestService> m_Implementation = std::make_shared<TestService>(agent("Implementation"));
};

TEST_F(ProviderTest, AnswersEachRequestWithItsToken) {
    const struct {
        const char* operation;
        const char* rest;  // of the request
        const char* type;
        // Arguments that do not fit bring two errors in this order: "InvalidArguments", then
        // "NotProcessed". Unknown members do no harm, as the request with "any" shows.
        std::vector<const char*> answers;
    } requests[] = {
        {"ClientRegister", R"("token":"t")", "result", {R"({"args":{"clientId":7},"token":"t"})"}},
        {"ClientRegister", R"("args":{"any":1})", "result", {R"({"args":{"clientId":7}})"}},
        {"ClientRegister",
         R"("token":[1],"args":5)",
         "error",
         {R"({"builtinError":"InvalidArguments","token":[1]})",
          R"({"builtinError":"NotProcessed","description":"failed to pass message to server","token":[1]})"}},
        {"SetUpdateScope",
         R"("token":1,"args":{"clientId":1,"addTiles":[-1],"removeTiles":[]})",
         "error",
         {R"({"builtinError":"InvalidArguments","token":1})",
          R"({"builtinError":"NotProcessed","description":"failed to pass message to server","token":1})"}},
        {"SetUpdateScope",
         R"("token":2,"args":{"clientId":1,"addTiles":[],"removeTiles":[]})",
         "result",
         {R"({"token":2})"}},
        {"SetUpdateScope",
         R"("token":3,"args":{"clientId":2,"addTiles":[],"removeTiles":[]})",
         "error",
         {R"({"customError":"ClientUnknown","token":3})"}},
        {"SetUpdateScope",
         R"("token":4,"args":{"clientId":3,"addTiles":[],"removeTiles":[]})",
         "error",
         {R"({"builtinError":"NotProcessed","token":4})"}},
        {"ClientUnregister", R"("token":5,"args":{"clientId":1})", "error", {R"({"token":5})"}},
        {"TrafficUpdate",
         R"("token":6)",
         "error",
         {R"({"builtinError":"InvalidMethod","description":"method not available","token":6})"}},
    };
    start();
    // Builds the request as text and not through call(), because the rows need odd tokens, missing
    // arguments or ones of the wrong type.
    const auto send = [this](const std::string& operation, const std::string& rest) {
        m_Peer.sendText(m_Connection, R"({"type":"request","component":"DuvodarUD","method":")" + Horizon + '.' +
                                          operation + "\"," + rest + '}');
    };
    // The implementation is not available yet, so the provider itself has to answer, and the token
    // 0 must come back like any other.
    send("ClientRegister", R"("token":0)");
    EXPECT_EQ(next("error", Horizon + ".ClientRegister"),
              sample::parse(R"({"builtinError":"NotProcessed","description":"server not connected","token":0})"));

    m_Implementation->setAvailable(true);
    ASSERT_EQ(m_Peer.waitForInterface(Horizon), m_Connection);
    for (const auto& request : requests) {
        send(request.operation, request.rest);
        // The answers to one request are fetched before the next is sent. They are found by
        // operation, so those of several rows could otherwise be mistaken for each other.
        for (const char* answer : request.answers) {
            EXPECT_EQ(next(request.type, Horizon + '.' + request.operation), sample::parse(answer)) << request.rest;
        }
    }
}

TEST_F(ProviderTest, KeepsTheLatestValueForThePeers) {
    start();
    m_Implementation->setAvailable(true);
    // Without the setting for dynamic subscriptions the provider signs in to both attributes at
    // once, before a peer has asked for them.
    EXPECT_EQ(m_Implementation->events.next(), "sign-in TrafficUpdate");
    EXPECT_EQ(m_Implementation->events.next(), "sign-in ErrorInformation");
    ASSERT_EQ(m_Peer.waitForInterface(Horizon), m_Connection);

    // The last argument asks for the current value as well. Nothing has been published yet, so the
    // peer gets a default of 0 that is marked as invalid.
    m_Peer.registerSignal(m_Connection, ErrorInformation, true);
    EXPECT_EQ(next("signal", ErrorInformation), sample::parse(R"({"args":{"ErrorFlag":0},"invalid":true})"));
    publish(1);
    EXPECT_EQ(next("signal", ErrorInformation), sample::parse(R"({"args":{"ErrorFlag":1}})"));
    m_Peer.registerSignal(m_Connection, ErrorInformation, true);
    EXPECT_EQ(next("error", ErrorInformation), sample::parse(R"({"builtinError":"AlreadyRegistered",
                                "description":"signal 'ErrorInformation' is already registered"})"));
    m_Peer.unregisterSignal(m_Connection, ErrorInformation);
    // The first of these two succeeds silently; the error below belongs to the second.
    m_Peer.unregisterSignal(m_Connection, ErrorInformation);
    EXPECT_EQ(next("error", ErrorInformation), sample::parse(R"({"builtinError":"NotRegistered",
                                "description":"signal 'ErrorInformation' is not registered"})"));
    m_Peer.registerSignal(m_Connection, Horizon + ".ClientRegister");
    EXPECT_EQ(next("error", Horizon + ".ClientRegister"),
              sample::parse(R"({"builtinError":"InvalidSignal","description":"signal not available"})"));
    // The value 1 was published before this registration and is still known, as the provider stays
    // signed in while no peer is registered.
    m_Peer.registerSignal(m_Connection, ErrorInformation, true);
    EXPECT_EQ(next("signal", ErrorInformation), sample::parse(R"({"args":{"ErrorFlag":1}})"));

    // An implementation that leaves and comes back is subscribed once: each value arrives once.
    m_Implementation->endSubscriptions(errorInformation);
    EXPECT_EQ(next("error", ErrorInformation), sample::parse(R"({"builtinError":"RegistrationCancelled",
                                "description":"subscription cancelled from server"})"));
    m_Implementation->setAvailable(false);
    m_Implementation->setAvailable(true);
    // One sign-in is expected, for the attribute whose subscription was ended. That for
    // TrafficUpdate was not ended and is not asked for again.
    EXPECT_EQ(m_Implementation->events.next(), "sign-in ErrorInformation");
    // Registers without asking for the current value, so that the next signal is one published
    // from here on.
    m_Peer.registerSignal(m_Connection, ErrorInformation);
    const auto answer =
        awaited(m_Peer.call(m_Connection, Horizon + ".ClientRegister"), "the answer");  // behind the registration
    EXPECT_EQ(answer.value, sample::parse(R"({"clientId":7})"));
    m_Implementation->setAvailable(false);
    m_Implementation->setAvailable(true);
    // First the task has to hear of the return, then the implementation of a possible sign-in.
    // Only after both would a second subscription show in the values.
    runOn(m_Task->resources().agent, [] {});  // hears of it
    runOn(agent("Implementation"), [] {});
    publish(2);
    publish(3);
    EXPECT_EQ(next("signal", ErrorInformation), sample::parse(R"({"args":{"ErrorFlag":2}})"));
    // With two subscriptions the value 2 would come twice and stand here in place of 3.
    EXPECT_EQ(next("signal", ErrorInformation), sample::parse(R"({"args":{"ErrorFlag":3}})"));
}

TEST_F(ProviderTest, SignsInAgainWhenTheEndOfASubscriptionArrivesAfterTheImplementationIsBack) {
    start();
    m_Implementation->setAvailable(true);
    m_Implementation->events.waitFor("sign-in ErrorInformation");
    m_Implementation->setAvailable(false);
    m_Implementation->setAvailable(true);
    runOn(m_Task->resources().agent, [] {});  // hears of it
    // The end comes after the task has heard of the return, so the return itself cannot be what
    // brings the new sign-in.
    m_Implementation->endSubscriptions(errorInformation);
    EXPECT_EQ(m_Implementation->events.next(), "sign-in ErrorInformation");

    // Only once: an implementation that ends every subscription would be asked for ever.
    m_Implementation->endSubscriptions(errorInformation);
    // A further sign-in would go to this agent, so after this empty job it would be among the
    // events.
    runOn(agent("Implementation"), [] {});
    EXPECT_TRUE(m_Implementation->events.empty());
}

TEST_F(ProviderTest, SendsValuesAndAnswersInTheOrderOfTheImplementationAndWithoutTheTasksAgent) {
    // One call gives three messages: a value, the answer and another value. The peer must see them
    // in just this order.
    m_Implementation->onCall = [this](comm::Call call) {
        publish(1);
        call.answer();
        publish(2);
    };
    start();
    m_Implementation->setAvailable(true);
    m_Implementation->events.waitFor("sign-in ErrorInformation");
    RawPeer peer(m_Task->port());
    // Shared with the job below, which may still be waiting in next() when the test has left its
    // scope.
    const auto mayGoOn = std::make_shared<Events>();
    // Blocks the task's agent during all the rounds, so whatever reaches the peer has been sent
    // without it.
    m_Task->resources().agent.post([mayGoOn] { mayGoOn->next(); });

    const auto send = [&peer](const std::string& rest) {
        // Adds the closing quotation mark and brace, so the text passed in has to end inside an
        // open string, as both uses below do.
        peer.write(RawPeer::frame(RawPeer::Text, R"({"component":"DuvodarUD",)" + rest + "\"}"));
    };
    send(R"("type":"register","signal":")" + ErrorInformation);
    for (int round = 0; round < 100; ++round) {
        send(R"("type":"request","method":")" + Horizon + ".ClientRegister");
        // The clientId is 0 because this reaction answers without filling in the result.
        for (const char* expected : {R"({"ErrorFlag":1})", R"({"clientId":0})", R"({"ErrorFlag":2})"}) {
            ASSERT_EQ(toText(sample::parse(peer.readText())["args"]), expected);
        }
    }
    mayGoOn->add("now");
    runOn(agent("Implementation"), [] {});
}

TEST_F(ProviderTest, AsksForValuesOnlyWhenAPeerWantsThemIfToldSo) {
    // Must come before start(), where the provider is created.
    base::config::Configuration::loadString("[interface]\nprivate_json_dynamic_subscriptions=true");
    start();
    m_Implementation->setAvailable(true);
    ASSERT_EQ(m_Peer.waitForInterface(Horizon), m_Connection);
    m_Peer.registerSignal(m_Connection, ErrorInformation);
    // This is the first event of all: becoming available alone has brought no sign-in, neither for
    // this attribute nor for TrafficUpdate.
    EXPECT_EQ(m_Implementation->events.next(), "sign-in ErrorInformation");
    publish(1);
    EXPECT_EQ(next("signal", ErrorInformation), sample::parse(R"({"args":{"ErrorFlag":1}})"));
    m_Peer.unregisterSignal(m_Connection, ErrorInformation);
    EXPECT_EQ(m_Implementation->events.next(), "sign-out ErrorInformation");
    m_Peer.registerSignal(m_Connection, ErrorInformation, true);
    // The 1 from before is not offered again. After the sign-out nobody kept it up to date, so the
    // peer gets the invalid default until a new value comes.
    EXPECT_EQ(next("signal", ErrorInformation), sample::parse(R"({"args":{"ErrorFlag":0},"invalid":true})"));
    EXPECT_EQ(m_Implementation->events.next(), "sign-in ErrorInformation");
    // Losing the connection must end its registrations as if the peer had taken them back itself.
    m_Peer.drop(m_Connection);
    EXPECT_EQ(m_Implementation->events.next(), "sign-out ErrorInformation");
}

TEST_F(ProviderTest, TellsAPeerThatThereIsNoMemoryForIt) {
    base::config::Configuration::loadString("[interface]\nprivate_json_dynamic_subscriptions=true");
    static CountingModel model;  // outlives the task
    // Replaces the fixture's task before start() uses it, so that the provider and the connections
    // belong to the task with this model.
    m_Task = JsonWsCommunicationTask::create({&model, agent("Task")});
    start();
    m_Implementation->setAvailable(true);
    ASSERT_EQ(m_Peer.waitForInterface(Horizon), m_Connection);

    // From here on the model acts as if its memory were used up. Both the call and the
    // registration need some, and each must be told so by an error instead of being left without a
    // reply.
    model.isExhausted = true;
    const auto answer = awaited(m_Peer.call(m_Connection, Horizon + ".ClientRegister"), "the answer");
    EXPECT_EQ(answer.value, "NotProcessed");
    m_Peer.registerSignal(m_Connection, ErrorInformation);
    EXPECT_EQ(next("error", ErrorInformation)["builtinError"], "RegistrationCancelled");

    model.isExhausted = false;
    // The sign-in shows that the failed attempt has left no registration behind, which would have
    // been refused as a repeated one.
    m_Peer.registerSignal(m_Connection, ErrorInformation);
    EXPECT_EQ(m_Implementation->events.next(), "sign-in ErrorInformation");
}

}  // namespace
}  // namespace qo::iface::adaptor::jsonws
