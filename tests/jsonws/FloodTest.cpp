// Peers that send faster than the application takes it.

#include "LogRecorder.h"
#include "RawPeer.h"
#include "TestService.h"
#include "Transport.h"

#include <qo/iface/adaptor/jsonws/Facade.h>
#include <qo/iface/adaptor/jsonws/Provider.h>
#include <qo/iface/adaptor/jsonws/com/corvane/navigation/Lifecycle.h>
#include <qo/iface/adaptor/jsonws/com/corvane/navigation/VicsOnHorizon.h>

#include <algorithm>
#include <chrono>

namespace qo::iface::adaptor::jsonws {
namespace {

using namespace std::chrono_literals;
using namespace com::corvane::navigation;

// The name of the attribute as it travels in messages. Both the peer's signals and the wait for
// the registration use it, so the two must stay the same text.
const std::string DbVersion = sample::Lifecycle + ".DBVersion";
const std::string Horizon = "com.corvane.navigation.VicsOnHorizon";

// A flood is thus somewhat more than 1,000 KB, well above the 140'000 and 420'000 that start()
// sets as limits, so it cannot be taken in whole while the application is blocked.
constexpr int floodCount = 1000;  // of messages with a kilobyte each
const std::string kilobyte(1024, 'x');

/// How many messages with this part have been read, by their trace.
int countRead(const LogRecorder& log, const std::string& part) {
    // Works on a snapshot of the recorded lines. A line must have both the mark of incoming
    // traffic and the part, so other lines that quote the same text do not count.
    const auto lines = log.lines();
    return static_cast<int>(std::count_if(lines.begin(), lines.end(), [&](const std::string& line) {
        return line.find("IN c=") != std::string::npos && line.find(part) != std::string::npos;
    }));
}

/// Usually some 100 messages may wait, and some 300 at the utmost.
class FloodTest : public Transport {
protected:
    // The tests recognise messages by their trace lines, so this log setting has to be in force
    // before a peer connects. The destructor applies a different one at the end.
    FloodTest() { base::log::LogBag::apply({"qo::iface::adaptor::jsonws::.* fff"}); }
    ~FloodTest() override {
        // A test that stops at a failed assertion may leave a job of start() waiting in next().
        // This event lets it go on; without it the wait for the agent "Slow" below would not end.
        m_MayGoOn.add("the end");
        finish();
        // An empty job that runs behind all earlier ones of this agent. Those refer to members of
        // the fixture, so they must be done before the members go.
        runOn(agent("Slow"), [] {});
        base::log::LogBag::apply({"qo::iface::adaptor::jsonws::.* d0f"});
    }

    void start(std::chrono::milliseconds checkInterval, std::chrono::milliseconds patience) {
        EndpointLimits endpoints;
        endpoints.checkInterval = checkInterval;
        // The limits are sized for messages of a kilobyte: 140'000 / 1'024 gives at most 136 and
        // 420'000 / 1'024 at most 410, and fewer in practice because of the text around the
        // kilobyte.
        m_Task = JsonWsCommunicationTask::create(core::ResourcesBinder(agent("Task")), endpoints,
                                                 {140'000, 420'000, 1'000'000, patience});
        const auto facade = Facade::create(m_Task->resources().model, LifecycleFacade, sample::Component);
        m_Task->registerFacade(facade);
        m_Task->registerProvider(
            Provider::create(m_Task, VicsOnHorizonProvider, m_Service->proxy(), sample::Component));
        m_Service->setAvailable(true);
        // The subscriber shares its agent with the service, so one blocked job holds back values
        // and requests alike. The caller has an agent of its own and can still receive answers
        // meanwhile.
        m_Subscriber = std::make_shared<User>(agent("Slow"), LifecycleProvider, facade->proxy());
        m_Caller = std::make_shared<User>(agent("Quick"), LifecycleProvider, facade->proxy());
        m_Caller->watch();
        m_Task->addWebsocketServer(0);
        boot();
        m_Peer.connectTo(urlOfTask());
        m_Connection = m_Peer.waitForInterface(Horizon);
        ASSERT_EQ(m_Caller->next(), "available");
        m_Subscription = m_Subscriber->subscribe("DBVersion");
        // The flood may begin only when the peer has seen the registration, as a signal without a
        // subscription is not passed on to the subscriber.
        ASSERT_TRUE(m_Peer.waitForMessage("register", DbVersion));
        // Blocks the agent until m_MayGoOn gets an event. This comes last because the subscriber
        // and the service use the same agent during the setup above.
        agent("Slow").post([this] { m_MayGoOn.next(); });
    }

    static std::string status(int number) {
        // For 12 this gives {"DBVersion":"flood12xxx..."}. There are no blanks in it, since the
        // tests compare it literally with what the subscriber reports.
        return R"({"DBVersion":"flood)" + std::to_string(number) + kilobyte + "\"}";
    }

    void sendValues(int count) {
        for (int number = 0; number < count; ++number) {
            m_Peer.emitSignal(DbVersion, sample::parse(status(number)));
        }
    }

    void sendRequests() {
        for (int number = 0; number < floodCount; ++number) {
            // Does not wait for answers. The futures are kept in the order of sending, so
            // m_Answers[n] belongs to the request with status(n).
            m_Answers.push_back(m_Peer.call(m_Connection, Horizon + ".ClientRegister", sample::parse(status(number))));
        }
    }

    /// Gives the endpoint's thread the time for more reads than the flood needs, by pings of another peer.
    void letItRead() {
        RawPeer other(m_Task->port());
        for (int round = 0; round < 2 * floodCount; ++round) {
            other.write(RawPeer::frame(RawPeer::Ping, ""));
            // The endpoint may send other frames to a new connection, which are skipped. Waiting
            // for the pong in each round proves that the endpoint's thread was at work in between.
            while (other.readFrame().kind != RawPeer::Pong) {
            }
        }
    }

    LogRecorder m_Log;
    Events m_MayGoOn;
    const std::shared_ptr<TestService> m_Service = std::make_shared<TestService>(agent("Slow"));
    std::shared_ptr<User> m_Subscriber;
    std::shared_ptr<User> m_Caller;
    comm::Subscription m_Subscription;
    sample::BusinessLogic m_Peer;
    sample::Connection m_Connection = 0;
    std::vector<std::future<sample::Answer>> m_Answers;
};

TEST_F(FloodTest, ReadsNoFurtherWhileTooMuchWaitsAndDropsNothing) {
    start(1h, 0ms);
    for (const bool areValues : {true, false}) {
        // Both rounds number their messages from 0, so lines of the first round would satisfy the
        // wait for "flood90" in the second.
        m_Log.takeTexts();
        if (areValues) {
            sendValues(floodCount);
        } else {
            // The job posted by start() was released at the end of the first round, so the second
            // needs a new one to block the agent.
            agent("Slow").post([this] { m_MayGoOn.next(); });
            sendRequests();
        }
        // Sets the lower bound: some 90 messages do get read. The pings that follow give time for
        // the rest, so a count below 130 means that reading has paused and is not merely slow.
        m_Log.waitFor("flood90");
        letItRead();
        EXPECT_LT(countRead(m_Log, "flood"), 130);
        m_MayGoOn.add("now");
        for (int number = 0; number < floodCount; ++number) {
            if (areValues) {
                ASSERT_EQ(m_Subscriber->next(), "DBVersion " + status(number));
            } else {
                ASSERT_EQ(awaited(m_Answers[number], "an answer").kind, sample::Answer::Result);
            }
        }
    }
}

TEST_F(FloodTest, CountsTheMemoryOfRecordsAndWarnsOfAPauseThatLasts) {
    start(100ms, 1ms);
    const std::string attribute = sample::Lifecycle + ".ConfigItemsToBeRegistered";
    const auto subscription = m_Subscriber->subscribe("ConfigItemsToBeRegistered");
    ASSERT_TRUE(m_Peer.waitForMessage("register", attribute));

    // Each of these takes more than half of the utmost limit; the texts of all together stay below it.
    Json::Value value;
    Json::Value& items = value["registeredConfigItemsList"]["registeredConfigItemsList"][0];
    items["configItemType"] = "PUBLIC";
    // With a std::string of 32 bytes these are 7,813 empty entries: 250,000 bytes in the record,
    // but only about 23,000 characters of text.
    for (std::size_t bytes = 0; bytes < 250'000; bytes += sizeof(std::string)) {
        items["configItemGroupNames"].append("");
    }
    Json::Value request;
    // 31,250 numbers take 250,000 bytes as a record and about 62,500 characters as text. The value
    // and three such requests stay near 211,000 characters, below 420'000.
    for (std::size_t bytes = 0; bytes < 250'000; bytes += sizeof(std::uint64_t)) {
        request["linkIds"].append(0);
    }
    m_Peer.emitSignal(attribute, value);
    for (int count = 0; count < 3; ++count) {
        m_Answers.push_back(m_Peer.call(m_Connection, Horizon + ".GetLinkTraffic", request));
    }

    const std::string warning = "not reading from a peer until the application catches up: ";
    // The value and the first request make 500,000 bytes and exceed 420'000, so the other two
    // requests are still unread when the warning comes.
    m_Log.waitFor(warning + "1 values wait for callbacks and 1 requests for answers");
    m_Log.waitFor("KB from all (connectionId=1)");
    m_MayGoOn.add("now");
    EXPECT_EQ(awaited(m_Answers.back(), "the last answer").kind, sample::Answer::Result);
}

TEST_F(FloodTest, ReadsOnForAnAnswerThatIsBehindTheFlood) {
    start(1h, 1h);
    // More than the usual limit lets wait, but less than the utmost one. The answer to "Stop" is
    // sent behind these values, so it arrives only if reading goes on for the pending call.
    sendValues(250);
    m_Log.waitFor("flood90");
    letItRead();
    ASSERT_TRUE(m_Caller->call("Stop"));
    EXPECT_EQ(m_Caller->next(), "Stop answered null");

    // But not without bound.
    sendValues(floodCount);
    ASSERT_TRUE(m_Caller->call("Stop"));
    letItRead();
    // Counts both floods: 250 messages were read before, so fewer than 100 of the second may be
    // added although a call is waiting again.
    EXPECT_LT(countRead(m_Log, "flood"), 350);
    m_MayGoOn.add("now");
    EXPECT_EQ(m_Caller->next(), "Stop answered null");
    for (int number = 0; number < 250 + floodCount; ++number) {
        // The second flood numbers its values from 0 again: the value at 250 is status(0), and the
        // last one, at 1249, is status(999).
        ASSERT_EQ(m_Subscriber->next(), "DBVersion " + status(number < 250 ? number : number - 250));
    }
}

TEST_F(FloodTest, RefusesWhatIsInTheWayOfAnAnswerWhenTheApplicationTakesNothing) {
    start(500ms, 1ms);
    sendValues(10);
    sendRequests();
    sendValues(10);
    ASSERT_TRUE(m_Caller->call("Stop"));
    // Arrives while the agent "Slow" is still blocked, behind 1,020 messages, which is more than
    // may wait.
    EXPECT_EQ(m_Caller->next(), "Stop answered null");
    m_MayGoOn.add("now");

    for (int number = 0; number < 10; ++number) {
        EXPECT_EQ(m_Subscriber->next(), "DBVersion " + status(number));
    }
    EXPECT_EQ(m_Subscriber->next(), "DBVersion ended");
    EXPECT_TRUE(m_Peer.waitForMessage("unregister", DbVersion));
    for (int number = 0; number < floodCount; ++number) {
        const auto answer = awaited(m_Answers[number], "an answer");
        // The exact border depends on the size of the messages, so the answers from 250 to 350 are
        // left unchecked.
        if (number < 250) {
            ASSERT_EQ(answer.kind, sample::Answer::Result);
        } else if (number > 350) {
            ASSERT_EQ(answer.value, "NotProcessed");
        }
    }
}

TEST_F(FloodTest, CountsWhatPeersHaveLeftBehind) {
    start(1h, 1h);
    const std::string request = RawPeer::frame(
        RawPeer::Text, R"({"type":"request","component":"DuvodarUD","method":")" + Horizon +
                           R"(.ClientRegister","args":{"a":"flood)" + std::string(300'000, 'x') + "\"}}");
    // The fixture's own peer has connection 1. Three requests of 300,000 characters stay waiting
    // after their senders have closed; with that of connection 5 they make 1,200,000, above the
    // total of 1'000'000.
    for (int connection = 2; connection <= 4; ++connection) {
        RawPeer peer(m_Task->port());
        peer.write(request + RawPeer::frame(RawPeer::Close, ""));
        m_Log.waitFor("connection closed (connectionId=" + std::to_string(connection));
    }
    RawPeer last(m_Task->port());
    last.write(request);
    m_Log.waitFor("IN c=5");
    RawPeer late(m_Task->port());
    late.write(RawPeer::frame(RawPeer::Text, "unread"));
    RawPeer{m_Task->port()};
    RawPeer{m_Task->port()};
    EXPECT_EQ(countRead(m_Log, "unread"), 0);
}

TEST_F(FloodTest, FinishesWhileAPeerSendsOnAndOn) {
    m_Task->addWebsocketServer(0);
    boot();
    RawPeer peer(m_Task->port());
    const std::string frame = RawPeer::frame(RawPeer::Text, std::string(1024 * 1024, ' '));
    Events progress;
    auto flood = std::async(std::launch::async, [&] {
        for (int sent = 0; sent < 32; ++sent) {
            peer.write(frame);
            progress.add(std::to_string(sent));
        }
        while (peer.readFrame().kind != RawPeer::Close) {
        }
        peer.close();
    });
    // Nine frames of a megabyte are written by then, so finish() meets a peer that is still
    // sending. The writer has its own thread, since a write may block.
    progress.waitFor("8");
    finish();
    awaited(flood, "the goodbye");
}

TEST_F(FloodTest, TheLogNamesTheConnectionAndDoesNotRepeatItselfForEver) {
    m_Task->addWebsocketServer(0);
    boot();
    RawPeer peer(m_Task->port());
    for (int round = 0; round < 500; ++round) {
        peer.write(RawPeer::frame(RawPeer::Text, "nonsense"));
        // Reading the answer to each text keeps the peer in step with the endpoint, so all 500
        // have been handled when the log is examined.
        peer.readText();
    }
    peer.write(RawPeer::frame(RawPeer::Text, "[\"" + std::string(5000, 'x') + "\"]"));
    peer.readText();
    const auto lines = m_Log.lines();
    const auto count = std::count(lines.begin(), lines.end(), "WARN invalid JSON object: nonsense (connectionId=1)");
    EXPECT_GE(count, 20);
    EXPECT_LT(count, 30);
    m_Log.waitFor("xxx... (5026 bytes) (connectionId=1)");  // another kind, and longer than a line of the log
}

}  // namespace
}  // namespace qo::iface::adaptor::jsonws
