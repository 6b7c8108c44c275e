/*
 * Tests the way from a user through the proxy and its facade to a peer, and back. The task listens
 * on a real socket; the peer connects as the business logic, answers requests and emits signals.
 * What reaches the user becomes a line of text, and the tests take these lines in order with
 * next(). A facade is registered before the peer connects, and "available" has to be taken before
 * the first call or subscription. To know that something has been dealt with, many tests send a
 * request behind it and await the answer.
 */
#include "CountingModel.h"
#include "LogRecorder.h"
#include "Transport.h"

#include <qo/iface/adaptor/jsonws/Facade.h>
#include <qo/iface/adaptor/jsonws/com/corvane/framework/WrapperCanControl.h>
#include <qo/iface/adaptor/jsonws/com/corvane/navigation/Lifecycle.h>
#include <qo/iface/adaptor/jsonws/com/corvane/navigation/VicsOnHorizon.h>

#include <thread>

namespace qo::iface::adaptor::jsonws {
namespace {

using com::corvane::framework::WrapperCanControlFacade;
using com::corvane::framework::WrapperCanControlProvider;
using com::corvane::navigation::LifecycleFacade;
using com::corvane::navigation::LifecycleProvider;
using com::corvane::navigation::VicsOnHorizonFacade;
using com::corvane::navigation::VicsOnHorizonProvider;

const std::string Horizon = "com.corvane.navigation.VicsOnHorizon";
const std::string DbVersion = sample::Lifecycle + ".DBVersion";

/// The task listens, and the business logic connects.
class FacadeTest : public Transport {
protected:
    // Both arguments have to describe the same interface, one as seen by the caller and one by the
    // provider. Registering the facade a second time must be refused. After watch() the user also
    // gets "available" and "unavailable" as events.
    std::shared_ptr<User> use(const CalledInterface& called, const ServedInterface& served) {
        const auto facade = Facade::create(m_Task->resources().model, called, sample::Component);
        EXPECT_TRUE(m_Task->registerFacade(facade));
        EXPECT_FALSE(m_Task->registerFacade(facade));
        auto user = std::make_shared<User>(agent("User"), served, facade->proxy());
        user->watch();
        return user;
    }

    // May be called again: port 0 means that the task doesn't listen yet, and otherwise the peer
    // just connects anew.
    void connect() {
        if (m_Task->port() == 0) {
            m_Task->addWebsocketServer(0);
            boot();
        }
        m_Peer.connectTo(urlOfTask());
        m_Connection = m_Peer.waitForConnection();
    }

    // The version goes into the JSON text as it is, so it must not contain quotes or backslashes.
    void emit(const std::string& version) {
        m_Peer.emitSignal(DbVersion, sample::parse("{\"DBVersion\": \"" + version + "\"}"));
    }
    // Takes one message per call, so two equal requests need two calls.
    bool isAsked(const char* type, const std::string& name) { return m_Peer.waitForMessage(type, name).has_value(); }

    sample::BusinessLogic m_Peer;
    sample::Connection m_Connection = 0;
};

TEST_F(FacadeTest, SendsACallAndEndsItWithWhatThePeerAnswers) {
    // An answer with unusable content must still end the call. A result without its required
    // clientId, or a custom error that is no name, is refused with the operation's own error, or
    // with null where it has none. A builtin error releases the call even if it can't be read.
    // Where no result is expected, missing or additional members are accepted, but an array is
    // not. The link number is the largest of 64 bits and has to pass unchanged.
    const struct {
        const char* operation;
        const char* args;
        const char* answer;  // in addition to its method, component and token
        const char* event;
    } calls[] = {
        {"ClientRegister", "null", R"("type":"result","args":{"clientId":7})",
         R"(ClientRegister answered {"clientId":7})"},
        {"ClientRegister", "null", R"("type":"result","args":{})", R"(ClientRegister refused "ServiceNotAvailable")"},
        {"ClientRegister", "null", R"("type":"error","customError":"ServerLimitReached")",
         R"(ClientRegister refused "ServerLimitReached")"},
        {"ClientRegister", "null", R"("type":"error","customError":[5])",
         R"(ClientRegister refused "ServiceNotAvailable")"},
        {"ClientRegister", "null", R"("type":"error","builtinError":"NotProcessed")", "ClientRegister released"},
        {"ClientRegister", "null", R"("type":"error","builtinError":{"no":"name"})", "ClientRegister released"},
        {"ClientUnregister", R"({"clientId":7})", R"("type":"result")", "ClientUnregister answered null"},
        {"ClientUnregister", R"({"clientId":7})", R"("type":"result","args":{"more":1})",
         "ClientUnregister answered null"},
        {"ClientUnregister", R"({"clientId":7})", R"("type":"result","args":[])", "ClientUnregister refused null"},
        {"ClientUnregister", R"({"clientId":7})", R"("type":"error")", "ClientUnregister refused null"},
        {"SetUpdateScope", R"({"addTiles":[1],"clientId":7,"removeTiles":[]})", R"("type":"result","args":"x")",
         R"(SetUpdateScope refused "MaxTilesPerClientReached")"},
        {"GetLinkTraffic", R"({"linkIds":[18446744073709551615]})", R"("type":"result")",
         "GetLinkTraffic refused null"},
    };
    const auto user = use(VicsOnHorizonFacade, VicsOnHorizonProvider);
    m_Peer.serve(Horizon, {});
    connect();
    ASSERT_EQ(user->next(), "available");

    // Counts on from the first request: the twelve calls below have the tokens 2 to 13.
    int token = 1;  // the first request asked for the peer's interfaces
    for (const auto& call : calls) {
        const std::string method = Horizon + '.' + call.operation;
        // Replaces the handler of the round before. It refers to variables of this round, which
        // ends after the answer has been awaited.
        m_Peer.onRequest(method, [&](const sample::Message& request) {
            // The token is copied from the request, as it tells which call the answer belongs to.
            m_Peer.sendText(request.connection, "{\"method\":\"" + method + R"(","component":"DuvodarUD","token":)" +
                                                    request.json["token"].asString() + ',' + call.answer + '}');
        });
        ASSERT_TRUE(user->call(call.operation, call.args));
        EXPECT_EQ(user->next(), call.event) << call.answer;
        // Compares the whole text, including the order of the members and the line break at the
        // end.
        EXPECT_EQ(m_Peer.waitForMessage("request", method).value().text,
                  std::string(R"({"args":)") + call.args + R"(,"component":"DuvodarUD","method":")" + method +
                      R"(","token":)" + std::to_string(++token) + R"(,"type":"request"})" + '\n');
    }
}

TEST_F(FacadeTest, SharesOneRegistrationAmongAllSubscribers) {
    const auto user = use(LifecycleFacade, LifecycleProvider);
    connect();
    ASSERT_EQ(user->next(), "available");

    auto first = user->subscribe("DBVersion");
    EXPECT_EQ(m_Peer.waitForMessage("register", DbVersion).value().text,
              R"({"component":"DuvodarUD","signal":")" + DbVersion + R"(","type":"register"})" + '\n');
    emit("1");
    EXPECT_EQ(user->next(), R"(DBVersion {"DBVersion":"1"})");

    auto second = user->subscribe("DBVersion");
    ASSERT_TRUE(user->call("GetVersion"));  // is sent after a second registration would have been
    // 19 is the length of "GetVersion answered"; the version behind it doesn't matter.
    EXPECT_EQ(user->next().substr(0, 19), "GetVersion answered");
    // A number instead of an object, and then a number where a string belongs: neither signal may
    // reach the user. The next two events are therefore the two copies of "2", one for each
    // subscription.
    m_Peer.emitSignal(DbVersion, 5);
    m_Peer.emitSignal(DbVersion, sample::parse(R"({"DBVersion": 5})"));
    emit("2");
    EXPECT_EQ(user->next(), R"(DBVersion {"DBVersion":"2"})");
    EXPECT_EQ(user->next(), R"(DBVersion {"DBVersion":"2"})");

    first.signOut();
    second.signOut();
    EXPECT_TRUE(isAsked("unregister", DbVersion));
    // No waiting is needed: a second registration would have been sent before the request and the
    // "unregister" that have already arrived.
    EXPECT_FALSE(m_Peer.waitForMessage("register", DbVersion, std::chrono::milliseconds(0)));

    auto third = user->subscribe("DBVersion");
    EXPECT_TRUE(isAsked("register", DbVersion));
    // The peer ends the registration by itself, so the next subscriber must ask for a new one.
    m_Peer.cancelSignal(DbVersion);
    EXPECT_EQ(user->next(), "DBVersion ended");
    third = user->subscribe("DBVersion");
    EXPECT_TRUE(isAsked("register", DbVersion));
}

// A cancellation may be on its way while the subscription that it means is given up and another one made.
TEST_F(FacadeTest, LeavesNobodySilentWhenCancellationsCross) {
    const auto user = use(LifecycleFacade, LifecycleProvider);
    connect();
    ASSERT_EQ(user->next(), "available");
    // Reads all events up to the answer of a new call and tells whether the expected one was among
    // them. "nothing" ends the loop, too, so a missing answer can't keep it running.
    const auto hearsUntilAnswer = [&user](const std::string& expected) {
        EXPECT_TRUE(user->call("GetVersion"));
        bool isHeard = false;
        for (auto event = user->next(); event.rfind("GetVersion", 0) != 0 && event != "nothing"; event = user->next()) {
            isHeard = isHeard || event == expected;
        }
        return isHeard;
    };
    // In each round 3 * 200 short subscriptions meet 100 cancellations, so that many of them
    // cross.
    for (int round = 0; round < 50; ++round) {
        std::thread others[3];
        for (auto& other : others) {
            other = std::thread([&user] {
                for (int turn = 0; turn < 200; ++turn) {
                    user->subscribe("DBVersion");  // and gives it up at once
                }
            });
        }
        for (int turn = 0; turn < 100; ++turn) {
            m_Peer.cancelSignal(DbVersion);
        }
        for (auto& other : others) {
            other.join();
        }

        // What is still on its way may end the first of these.
        bool isHeard = false;
        // A late cancellation may end a subscription again, so there are ten attempts, and one
        // that hears the signal is enough.
        for (int turn = 0; turn < 10 && !isHeard; ++turn) {
            const auto subscription = user->subscribe("DBVersion");
            // No event equals the empty text, so the result doesn't matter. The call is sent after
            // the registration, and its answer shows that the peer has seen both before it emits.
            hearsUntilAnswer("");
            emit("1");
            isHeard = hearsUntilAnswer(R"(DBVersion {"DBVersion":"1"})");
        }
        ASSERT_TRUE(isHeard);
    }
}

TEST_F(FacadeTest, TakesAValueWithoutMembersAsNullOrObject) {
    const std::string interface = "com.corvane.framework.WrapperCanControl";
    const auto user = use(WrapperCanControlFacade, WrapperCanControlProvider);
    // Describes the attribute to the peer, so that it can be registered for.
    m_Peer.serve(interface, sample::parse(R"({"attributes": {"LowFuelLevel": {}}})"));
    connect();
    ASSERT_EQ(user->next(), "available");
    const auto subscription = user->subscribe("LowFuelLevel");
    ASSERT_TRUE(isAsked("register", interface + ".LowFuelLevel"));
    // The attribute has no members, so all three forms mean the same and reach the user as null.
    // The additional member is ignored.
    for (const char* args : {"null", "{}", R"({"more": 1})"}) {
        m_Peer.emitSignal(interface + ".LowFuelLevel", sample::parse(args));
        EXPECT_EQ(user->next(), "LowFuelLevel null");
    }
}

TEST_F(FacadeTest, BelongsToTheFirstPeerThatOffersTheInterface) {
    const auto user = use(LifecycleFacade, LifecycleProvider);
    connect();
    ASSERT_EQ(user->next(), "available");
    sample::BusinessLogic other;
    other.connectTo(urlOfTask());
    const auto connection = other.waitForConnection();
    // The task asks every peer for changes of its interfaces. Waiting for that makes sure that the
    // withdrawal below is sent to somebody who listens.
    ASSERT_TRUE(other.waitForMessage("register", "qo.iface.adaptor.jsonws.Interface.UpdateInterface"));

    // The other one's offers and withdrawals don't matter.
    other.setAvailable(sample::Lifecycle, false);
    // The answer comes after the withdrawal has been handled, as both take the same connection.
    awaited(other.call(connection, "qo.iface.adaptor.jsonws.Interface.GetAvailableInterfaces", {}, ""), "the answer");
    ASSERT_TRUE(user->call("GetVersion"));
    EXPECT_EQ(user->next().substr(0, 19), "GetVersion answered");
    EXPECT_TRUE(isAsked("request", sample::Lifecycle + ".GetVersion"));

    // A subscription outlives a withdrawal, unless somebody else takes over.
    auto subscription = user->subscribe("DBVersion");
    ASSERT_TRUE(isAsked("register", DbVersion));
    m_Peer.setAvailable(sample::Lifecycle, false);
    EXPECT_EQ(user->next(), "unavailable");
    EXPECT_FALSE(user->call("GetVersion"));
    m_Peer.setAvailable(sample::Lifecycle, true);
    EXPECT_EQ(user->next(), "available");
    // The peer gets no new registration before this: the old one still holds after the interface
    // has come back.
    emit("1");
    EXPECT_EQ(user->next(), R"(DBVersion {"DBVersion":"1"})");
    m_Peer.setAvailable(sample::Lifecycle, false);
    EXPECT_EQ(user->next(), "unavailable");
    other.setAvailable(sample::Lifecycle, true);
    // The change of peer causes two events whose order isn't fixed, hence a set. It is a multiset
    // so that two equal events would not pass for one.
    const std::multiset<std::string> events{user->next(), user->next()};
    EXPECT_EQ(events, (std::multiset<std::string>{"available", "DBVersion ended"}));
    subscription = user->subscribe("DBVersion");
    EXPECT_TRUE(other.waitForMessage("register", DbVersion));
}

TEST_F(FacadeTest, MovesToAPeerThatOfferedTheInterfaceEarlier) {
    const auto user = use(LifecycleFacade, LifecycleProvider);
    connect();
    ASSERT_EQ(user->next(), "available");
    sample::BusinessLogic other;
    other.connectTo(urlOfTask());
    const auto connection = other.waitForConnection();
    ASSERT_TRUE(other.waitForMessage("register", "qo.iface.adaptor.jsonws.Interface.UpdateInterface"));
    // By then the task knows the other peer's offer, without having moved to it.
    awaited(other.call(connection, "qo.iface.adaptor.jsonws.Interface.GetAvailableInterfaces", {}, ""),
            "the answer that follows the offer");
    // A move shows as a withdrawal followed by a new offer, even though another peer stands ready.
    // The request then has to arrive at the expected peer.
    const auto isServedBy = [&user](sample::BusinessLogic& peer) {
        EXPECT_EQ(user->next(), "unavailable");
        EXPECT_EQ(user->next(), "available");
        EXPECT_TRUE(user->call("Stop"));
        EXPECT_EQ(user->next(), "Stop answered null");
        return peer.waitForMessage("request", sample::Lifecycle + ".Stop").has_value();
    };

    m_Peer.setAvailable(sample::Lifecycle, false);
    EXPECT_TRUE(isServedBy(other));
    // The first peer offers again, but the facade stays where it is until the other one leaves.
    m_Peer.setAvailable(sample::Lifecycle, true);
    awaited(m_Peer.call(m_Connection, "qo.iface.adaptor.jsonws.Interface.GetAvailableInterfaces", {}, ""),
            "the answer that follows the offer");
    other.stop();
    EXPECT_TRUE(isServedBy(m_Peer));
}

TEST_F(FacadeTest, FindsItsPeerAlsoWhenThereWasNoMemoryToAskIt) {
    static CountingModel model;  // outlives the task
    // Replaces the task of the fixture by one whose memory can be made to run out.
    m_Task = JsonWsCommunicationTask::create({&model, agent("Task")});
    const auto user = use(LifecycleFacade, LifecycleProvider);
    const LogRecorder log;
    // The task can't ask the new peer for its interfaces now. It closes the connection instead of
    // keeping a peer it knows nothing about, and the peer's next attempt succeeds.
    model.isExhausted = true;
    connect();
    EXPECT_TRUE(m_Peer.waitForClose(m_Connection));
    // Memory must not come back before the first connection is gone, so the test waits for the
    // line in the log.
    log.waitFor("connection closed (connectionId=1)");
    model.isExhausted = false;
    EXPECT_EQ(user->next(), "available");

    sample::BusinessLogic other;
    other.connectTo(urlOfTask());
    const auto connection = other.waitForConnection();
    awaited(other.call(connection, "qo.iface.adaptor.jsonws.Interface.GetAvailableInterfaces", {}, ""),
            "the answer that follows the offer");
    // The move to the other peer has to succeed without memory, since there might be no later
    // occasion for it.
    model.isExhausted = true;
    m_Peer.stop();
    EXPECT_EQ(user->next(), "unavailable");
    EXPECT_EQ(user->next(), "available");
    model.isExhausted = false;
}

TEST_F(FacadeTest, EndsWhatIsPendingWithTheConnection) {
    const auto user = use(LifecycleFacade, LifecycleProvider);
    // The handler gives no answer, so both calls are still pending when the connection ends.
    m_Peer.onRequest(sample::Lifecycle + ".Stop", [](const sample::Message&) {});
    // The peer leaves first, because the task goes on listening then and connect() can be used
    // again. After the second turn the task has finished.
    for (const bool peerLeaves : {true, false}) {
        connect();
        ASSERT_EQ(user->next(), "available");
        const auto subscription = user->subscribe("DBVersion");
        ASSERT_TRUE(isAsked("register", DbVersion));
        ASSERT_TRUE(user->call("Stop"));
        ASSERT_TRUE(user->call("Stop"));
        ASSERT_TRUE(isAsked("request", sample::Lifecycle + ".Stop"));
        ASSERT_TRUE(isAsked("request", sample::Lifecycle + ".Stop"));
        if (peerLeaves) {
            m_Peer.stop();
        } else {
            finish();
        }
        // The user first learns that the interface is gone, then gets the end of the two calls,
        // and last that of the subscription.
        EXPECT_EQ(user->next(), "unavailable");
        EXPECT_EQ(user->next(), "Stop released");
        EXPECT_EQ(user->next(), "Stop released");
        EXPECT_EQ(user->next(), "DBVersion ended");
    }
}

// The proxy says no before it comes to that, except for somebody who was just about to subscribe or call.
TEST_F(FacadeTest, EndsAtOnceWhatReachesItUnbound) {
    // Done without use(), because the user must not watch: a change of availability would come
    // between the events below.
    const auto facade = Facade::create(m_Task->resources().model, LifecycleFacade, sample::Component);
    m_Task->registerFacade(facade);
    const auto user = std::make_shared<User>(agent("User"), LifecycleProvider, facade->proxy());
    // Makes the proxy accept calls although no peer is connected, as in the moment after a
    // connection has ended.
    facade->bind(1);  // which no longer exists
    // The call is accepted, yet it must end at once, as no answer can ever come. The same holds
    // for the subscription below.
    EXPECT_TRUE(user->call("Stop"));
    EXPECT_EQ(user->next(), "Stop released");
    const auto subscription = user->subscribe("DBVersion");
    EXPECT_EQ(user->next(), "DBVersion ended");
}

}  // namespace
}  // namespace qo::iface::adaptor::jsonws
