/*
 * Runs real endpoints over loopback sockets, either against each other or against a peer that
 * reads and writes single frames. What an endpoint reports goes as text into the event queue of
 * its recorder, and the tests take it out in order, so an earlier event has to be taken before a
 * later one can be checked. To send, a test asks the recorder for the queue of its latest
 * connection. Tests that need other limits change them before they start an endpoint.
 */
#include "Events.h"
#include "ForkedChild.h"
#include "LogRecorder.h"
#include "NameService.h"
#include "RawPeer.h"
#include "ResidentMemory.h"
#include "WaitUntil.h"

#include <qo/iface/adaptor/jsonws/IEndpoint.h>

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <future>
#include <locale>
#include <map>
#include <set>
#include <thread>

namespace qo::iface::adaptor::jsonws {
namespace {

using namespace std::chrono_literals;
using boost::asio::ip::tcp;

constexpr std::size_t megabyte = 1024 * 1024;

// The literal is split because a "b" right after \xe9 would be read as another hexadecimal digit.
// The two bytes are 3 * 256 + 233 = 1001, and with the ten characters of the reason the payload
// has 12 bytes.
const std::string goodbye =
    "\x03\xe9"
    "bye bye...";  // 1001, going away

/// Keeps the queues, and writes down what happens: "opened", the texts, and "closed" with the connection's number.
class Recorder final : public IConnectionUser {
public:
    // The queue is stored before the event is added, so a test that has taken "opened" can rely on
    // queue() finding it. Queues are kept after their connection has closed, which lets tests push
    // to a dead one.
    ConnectionId connectionOpened(std::shared_ptr<IMessageQueue> queue) override {
        const std::lock_guard lock(m_Mutex);
        m_Queues.push_back(std::move(queue));
        events.add("opened");
        // The size after the insertion is the number: 1 for the first connection, 2 for the next.
        // As no queue is removed, no number comes twice.
        return static_cast<ConnectionId>(m_Queues.size());
    }
    void textReceived(ConnectionId, std::string text) override { events.add(std::move(text)); }
    void connectionClosed(ConnectionId connection) override { events.add("closed " + std::to_string(connection)); }
    bool mayRead(ConnectionId) override { return reads; }

    /// Of the latest connection.
    std::shared_ptr<IMessageQueue> queue() {
        // Needs an earlier "opened", since back() of an empty vector is undefined.
        const std::lock_guard lock(m_Mutex);
        return m_Queues.back();
    }

    Events events;
    // Atomic because a test switches it while the endpoint may be asking.
    std::atomic<bool> reads{true};

private:
    std::mutex m_Mutex;  // guards the queues
    std::vector<std::shared_ptr<IMessageQueue>> m_Queues;
};

class EndpointTest : public testing::Test {
protected:
    // An hour keeps the periodic check out of all tests that don't set a shorter interval
    // themselves.
    EndpointTest() { m_Limits.checkInterval = 1h; }

    // Port 0 lets the system choose a free port, which port() tells afterwards.
    void startServer() {
        m_Server = makeWebsocketServer(m_AtServer, 0, m_Limits);
        ASSERT_TRUE(m_Server->start());
    }

    void startClient(const std::string& host, std::uint16_t port) {
        m_Client = makeWebsocketClient(m_AtClient, "ws://" + host + ':' + std::to_string(port), m_Limits);
        ASSERT_TRUE(m_Client->start());
    }

    // Takes the "opened" of this peer, so that queue() belongs to it from here on. EXPECT is used
    // because ASSERT can't leave a function that returns a value.
    std::unique_ptr<RawPeer> connect() {
        auto peer = std::make_unique<RawPeer>(m_Server->port());
        EXPECT_EQ(next(), "opened");
        return peer;
    }

    std::string next() { return m_AtServer.events.next(); }

    LogRecorder m_Log;
    EndpointLimits m_Limits;
    Recorder m_AtServer;
    Recorder m_AtClient;
    // The endpoints report to the recorders and therefore come after them: members are destroyed
    // in reverse order, so the recorders are still there while an endpoint closes.
    std::unique_ptr<IEndpoint> m_Server;
    std::unique_ptr<IEndpoint> m_Client;
};

/// Texts of all three kinds of length, from several threads: each begins with its thread and its number there.
class Senders {
public:
    // Must stay below ten, because isNext() reads the thread from a single digit.
    static constexpr int threadCount = 4;
    static constexpr int textCount = 1000;

    explicit Senders(const std::shared_ptr<IMessageQueue>& queue) {
        for (int thread = 0; thread < threadCount; ++thread) {
            // The lambda holds a copy of the pointer, so the queue lives as long as a thread
            // pushes to it.
            m_Threads.push_back(std::async(std::launch::async, [queue, thread] {
                for (int number = 0; number < textCount; ++number) {
                    queue->push(text(thread, number));
                }
            }));
        }
    }

    // Compares with the next text due from the same thread. Texts of different threads may mix
    // freely, but one that is lost, doubled, damaged or overtaken by a later one of its thread
    // gives false.
    bool isNext(const std::string& received) {
        const int thread = received.at(0) - '0';
        return received == text(thread, m_Received[thread]++);
    }

private:
    static std::string text(int thread, int number) {
        std::string text = std::to_string(thread) + " \xc3\xa4 " + std::to_string(number);
        // Every fiftieth text has 65,530 bytes or a few more: number 250 gives 65,535, the last
        // 16-bit length, and 300 gives 65,536, the first 64-bit one. The others have 11 to 209
        // bytes and cross from 125 to 126, where the 7-bit length ends. The beginning takes at
        // most 8 bytes, so it is never cut.
        text.resize(number % 50 == 0 ? 65'530 + number / 50 : 10 + number % 200, static_cast<char>('a' + number % 26));
        return text;
    }

    // A future from std::async waits in its destructor, so destroying the senders joins their
    // threads.
    std::vector<std::future<void>> m_Threads;  // they never block
    std::map<int, int> m_Received;
};

TEST_F(EndpointTest, KeepsTheOrderOfEachThread) {
    startServer();
    startClient("here.test", m_Server->port());
    ASSERT_EQ(next(), "opened");
    ASSERT_EQ(m_AtClient.events.next(), "opened");
    // First from server to client, then back, with 4 * 1000 texts each way.
    for (const auto& [from, to] : {std::pair(&m_AtServer, &m_AtClient), std::pair(&m_AtClient, &m_AtServer)}) {
        Senders senders(from->queue());
        for (int text = 0; text < Senders::threadCount * Senders::textCount; ++text) {
            ASSERT_TRUE(senders.isNext(to->events.next()));
        }
    }
}

TEST_F(EndpointTest, PutsControlFramesBetweenMessagesThatTheSocketTakesInPart) {
    startServer();
    auto peer = connect();
    const std::string large(16 * megabyte, 'x');
    // More than the socket takes at once, so the ping below arrives while this message is partly
    // written.
    m_AtServer.queue()->push(large);
    peer->write(RawPeer::frame(RawPeer::Ping, "first"));
    Senders senders(m_AtServer.queue());
    // Compared inside ASSERT_TRUE, which keeps 16 MB out of the failure message.
    ASSERT_TRUE(peer->readFrame().payload == large);
    int pongsToCome = 1;
    // Runs until both the texts and the pongs are complete. A pong may come between any two texts,
    // but one inside a text would spoil the frame being read. With a ping after every tenth text
    // there are 401 pongs in all.
    for (int texts = 0; texts < Senders::threadCount * Senders::textCount || pongsToCome > 0;) {
        const auto frame = peer->readFrame();
        if (frame.kind == RawPeer::Pong) {
            --pongsToCome;
            continue;
        }
        ASSERT_TRUE(senders.isNext(frame.payload));
        if (++texts % 10 == 0) {
            peer->write(RawPeer::frame(RawPeer::Ping, "another"));
            ++pongsToCome;
        }
    }

    // The answer to a closing frame comes after all that waits, and nothing follows it.
    m_AtServer.queue()->push(large);
    peer->write(RawPeer::frame(RawPeer::Close, goodbye));
    ASSERT_TRUE(peer->readFrame().payload == large);
    m_AtServer.queue()->push("too late");
    EXPECT_EQ(peer->readFrame().payload, goodbye);
    // The server has closed the connection, so not even one more byte can be read.
    EXPECT_THROW(peer->read(1), boost::system::system_error);
    EXPECT_EQ(next(), "closed 1");
}

TEST_F(EndpointTest, ThreadsMaySendWhileTheSocketCloses) {
    startServer();
    std::unique_ptr<Senders> earlier;  // must not reach the next connection, which gets the same file descriptor
    for (int round = 1; round <= 20; ++round) {
        auto peer = connect();
        auto senders = std::make_unique<Senders>(m_AtServer.queue());
        // Round 1 reads one text and round 20 reads twenty, so the socket closes at different
        // moments of the sending.
        for (int text = 0; text < round; ++text) {
            ASSERT_TRUE(senders->isNext(peer->readFrame().payload));
        }
        peer.reset();
        ASSERT_EQ(next(), "closed " + std::to_string(round));
        // Keeps this round's threads pushing to their old queue during the next round. The
        // assignment destroys the senders of the round before, which waits for their threads.
        earlier = std::move(senders);
    }
}

TEST_F(EndpointTest, TakesEveryFormOfMessageAndClosesOnAViolation) {
    const auto frame = RawPeer::frame;
    // A close code of 0 means that the text must arrive. The third row splits a two-byte character
    // between fragments and puts a pong in between. Binary data may be any bytes, while text must
    // be UTF-8 and end with a whole character. For 1009 a header is enough: the announced length
    // decides before any payload comes.
    const struct {
        std::string bytes;
        std::string text;
        int closeCode;
    } table[] = {
        {frame(RawPeer::Text, ""), "", 0},
        {frame(RawPeer::Binary, "\xff"), "\xff", 0},
        {frame(RawPeer::First, "seven: \xc3") + frame(RawPeer::Pong, "") + frame(RawPeer::Last, "\xa4"),
         "seven: \xc3\xa4", 0},
        {frame(RawPeer::Text, "seven: \xc3 and only ASCII follows"), "", 1007},
        {frame(RawPeer::Text, "cut short \xc3"), "", 1007},
        {RawPeer::header(RawPeer::Text, 32'000'001), "", 1009},
        {"\x81\x01x", "", 1002},  // not masked
    };
    startServer();
    int connection = 0;
    for (const auto& row : table) {
        auto peer = connect();
        peer->write(row.bytes);
        if (row.closeCode == 0) {
            EXPECT_EQ(next(), row.text);
        } else {
            const auto closing = peer->readFrame();
            EXPECT_EQ(closing.kind, RawPeer::Close);
            // The code comes first in the payload, high byte first: 1007 is 03 EF.
            EXPECT_EQ(closing.payload.substr(0, 2),
                      (std::string{static_cast<char>(row.closeCode >> 8), static_cast<char>(row.closeCode)}));
        }
        peer.reset();
        EXPECT_EQ(next(), "closed " + std::to_string(++connection));
    }

    // Two numbered keys and eight bytes after the blank line are the handshake of a draft older
    // than the standard. It is refused over HTTP, without a connection being reported.
    RawPeer ancient;
    ancient.connectTo(m_Server->port());
    EXPECT_EQ(ancient.greet("Sec-WebSocket-Key1: 1 2\r\nSec-WebSocket-Key2: 3 4\r\nOrigin: x\r\n\r\n12345678"),
              "HTTP/1.1 400 Bad Request");
}

TEST_F(EndpointTest, SendsOnlyValidText) {
    startServer();
    const auto peer = connect();
    // The invalid text is dropped with a warning, and the connection goes on with the next one.
    m_AtServer.queue()->push("\xff");
    m_AtServer.queue()->push("valid");
    EXPECT_EQ(peer->readFrame().payload, "valid");
    EXPECT_TRUE(m_Log.has("WARN failed sending message (contains non UTF-8 characters): \xff"));
}

TEST_F(EndpointTest, SaysGoodbye) {
    m_AtServer.reads = false;  // the answer is read all the same
    startServer();
    const auto browser = connect();
    // Runs in another thread because the server waits for the peer's answer, which this thread has
    // yet to write.
    auto ending = std::async(std::launch::async, [this] { m_Server.reset(); });
    // 0x88 is a final closing frame and 0x0c its length of 12, unmasked as it comes from a server:
    // 14 bytes in all.
    EXPECT_EQ(browser->read(14), "\x88\x0c" + goodbye);
    browser->write(RawPeer::frame(RawPeer::Close, goodbye));
    ASSERT_EQ(ending.wait_for(4s), std::future_status::ready) << "the server waits for its time-out";
    EXPECT_EQ(next(), "closed 1");
    // The queue outlives its endpoint; pushing to it then leaves a warning and nothing else.
    m_AtServer.queue()->push("to nobody");
    EXPECT_TRUE(m_Log.has("WARN failed sending message (websocketpp error: invalid state)"));

    boost::asio::io_context context;
    tcp::acceptor acceptor(context, tcp::endpoint(boost::asio::ip::address_v4::loopback(), 0));
    // The acceptor already listens, so the system holds the client's connection until accept()
    // below takes it.
    startClient("127.0.0.1", acceptor.local_endpoint().port());
    RawPeer businessLogic;
    businessLogic.accept(acceptor);
    ASSERT_EQ(m_AtClient.events.next(), "opened");
    m_AtClient.queue()->push("last words");
    m_Client.reset();  // doesn't wait for the answer
    const auto text = businessLogic.readFrame();
    const auto closing = businessLogic.readFrame();
    EXPECT_EQ(text.payload, "last words");
    EXPECT_EQ(closing.kind, RawPeer::Close);
    EXPECT_EQ(closing.payload, goodbye);
    // A client has to choose a new mask for each frame.
    EXPECT_NE(closing.mask, text.mask);
    m_AtClient.queue()->push("to nobody");
}

TEST_F(EndpointTest, TriesAgainAfterAFaultyHandshake) {
    boost::asio::io_context context;
    tcp::acceptor acceptor(context, tcp::endpoint(boost::asio::ip::address_v4::loopback(), 0));
    startClient("127.0.0.1", acceptor.local_endpoint().port());
    RawPeer faulty;
    // The malformed extension list spoils the handshake. The text and the ping right behind it
    // must not be reported or disturb the second attempt.
    faulty.accept(acceptor, "\r\nSec-WebSocket-Extensions: ;;;\r\n\r\n\x81\x01x\x89\x01x");
    RawPeer sound;
    // This text follows the handshake directly, so bytes that arrive together with the answer must
    // not get lost.
    sound.accept(acceptor, "\r\n\r\n\x81\x01y");
    EXPECT_EQ(m_AtClient.events.next(), "opened");
    EXPECT_EQ(m_AtClient.events.next(), "y");
}

TEST_F(EndpointTest, LeavesAPortThatIsTaken) {
    startServer();
    EXPECT_FALSE(makeWebsocketServer(m_AtServer, m_Server->port())->start());
}

TEST_F(EndpointTest, GetsItsPortBackWhileAChildProcessHoldsTheOldSocket) {
    startServer();
    const auto port = m_Server->port();
    // The child inherits the listening socket, so closing it in this process alone leaves it open
    // there.
    const ForkedChild child;
    m_Server.reset();
    EXPECT_TRUE(makeWebsocketServer(m_AtServer, port)->start());
}

TEST_F(EndpointTest, LeavesNoDescriptorToAProgramThatTheApplicationStarts) {
    const auto inheritable = [] {
        std::set<int> descriptors;
        for (int descriptor = 0; descriptor < 1024; ++descriptor) {
            if ((fcntl(descriptor, F_GETFD) & FD_CLOEXEC) == 0) {  // the -1 for a closed one has this bit, too
                descriptors.insert(descriptor);
            }
        }
        return descriptors;
    };
    // The process may have inheritable descriptors of its own, such as the standard streams, so
    // the sets are compared.
    const auto before = inheritable();
    startServer();
    startClient("here.test", m_Server->port());
    ASSERT_EQ(next(), "opened");
    ASSERT_EQ(m_AtClient.events.next(), "opened");
    EXPECT_EQ(inheritable(), before);
}

TEST_F(EndpointTest, ConnectsToANamedHostWhateverTheLocale) {
    // Groups of three digits: a stream would write port 40123 as 40,123, which is wrong in an
    // address or a Host header.
    struct Grouping : std::numpunct<char> {
        std::string do_grouping() const override { return "\3"; }
    };
    static const std::locale grouping(std::locale(), new Grouping);  // outlives the threads that use it
    // Has to come before the client, because a stream takes the global locale when it is made.
    const std::locale usual = std::locale::global(grouping);
    boost::asio::io_context context;
    tcp::acceptor acceptor(context, tcp::endpoint(boost::asio::ip::address_v4::loopback(), 0));
    const auto port = acceptor.local_endpoint().port();
    startClient("here.test", port);
    EXPECT_THAT(RawPeer().accept(acceptor), testing::HasSubstr("\r\nHost: here.test:" + std::to_string(port) + "\r\n"));
    std::locale::global(usual);
}

TEST_F(EndpointTest, DoesNotWaitForTheNameService) {
    startClient("slow.test", 1);
    ASSERT_EQ(lookups.next(), "begun");
    m_Client.reset();
    // The lookup is still held up here, so the client ended without it. It is then released and
    // awaited, to leave nothing running for the next test.
    EXPECT_TRUE(lookups.empty());
    lookupMayEnd.add("now");
    EXPECT_EQ(lookups.next(), "ended");
}

TEST_F(EndpointTest, ClosesTheConnectionOfADeadPeerButNotWhileReadingPauses) {
    m_Limits.checkInterval = 10ms;
    m_AtServer.reads = false;
    startServer();
    const auto peer = connect();
    peer->write(RawPeer::frame(RawPeer::Text, "last words"));
    // The test answers none of the pings. While reading pauses, the server couldn't notice an
    // answer either, so this silence must not count against the peer.
    for (int ping = 0; ping < 15; ++ping) {
        ASSERT_EQ(peer->readFrame().kind, RawPeer::Ping);
    }
    EXPECT_TRUE(m_AtServer.events.empty());
    m_AtServer.reads = true;
    EXPECT_EQ(next(), "last words");
    EXPECT_EQ(next(), "closed 1");
    EXPECT_TRUE(m_Log.has("WARN closing a connection whose peer gives no sign of life (connectionId=1)"));
}

TEST_F(EndpointTest, KeepsPeersThatAreIdleOrBusyWithALongTransfer) {
    std::string transfer(4 * megabyte, 'x');  // made first: the peers are silent until the loop below
    m_Limits.checkInterval = 400ms;
    startServer();
    startClient("127.0.0.1", m_Server->port());
    ASSERT_EQ(next(), "opened");
    const auto receiver = connect();
    // Has to come before the next connect(), after which queue() would belong to the sender.
    m_AtServer.queue()->push(std::move(transfer));
    const auto sender = connect();
    sender->write(RawPeer::header(RawPeer::Text, 100));
    // In 40 steps the sender gives 40 of the 100 bytes it announced, and the receiver takes 2.5 of
    // 4 MB. Both transfers are thus unfinished at the end, and no event may have come. The client
    // is the idle peer.
    for (int step = 0; step < 40; ++step) {  // a slow line, for twice as long as a silent peer is given
        std::this_thread::sleep_for(100ms);
        sender->write("x");
        receiver->read(64 * 1024);
    }
    EXPECT_EQ(m_AtServer.events.take(), std::vector<std::string>());
}

TEST_F(EndpointTest, TheMemoryOfWhatHadToWaitGoesBack) {
    startServer();
    // The waiting texts go in two ways: dropped with the connection, or sent because the peer
    // reads them.
    for (const bool isRead : {false, true}) {
        const auto peer = connect();
        const long before = residentMegabytes();
        std::vector<std::string> bystanders;  // they keep the heap from shrinking by itself
        // 800 * 60,000 bytes are 48 MB, far above the 20 MB that may remain.
        for (int count = 0; count < 800; ++count) {
            m_AtServer.queue()->push(std::string(60'000, 'x'));
            bystanders.emplace_back(100, 'y');
        }
        for (int count = 0; isRead && count < 800; ++count) {
            peer->readText();
        }
        if (!isRead) {
            peer->close();
            ASSERT_EQ(next(), "closed 1");
        }
        waitUntil([before] { return residentMegabytes() - before < 20; });
    }
}

TEST_F(EndpointTest, CutsOffAPeerThatReadsNothing) {
    m_Limits.unsentOfOne = 8 * megabyte;
    startServer();
    const auto peer = connect();
    // 400,000 * 40 bytes are 16 MB, about twice the limit.
    for (int text = 0; text < 400'000; ++text) {  // more than the kernel takes
        m_AtServer.queue()->push(std::string(40, ' '));
    }
    EXPECT_EQ(next(), "closed 1");

    // Pongs count, too. They wait behind a message here: as tiny packets they could overrun the peer's socket, which
    // then drops acknowledgements and never sends again.
    const auto pinging = connect();
    // 6 MB are below the limit of 8, so the pongs have to make up the rest.
    m_AtServer.queue()->push(std::string(6 * megabyte, ' '));
    std::string pings;
    while (pings.size() < megabyte) {
        pings += RawPeer::frame(RawPeer::Ping, std::string(125, ' '));
    }
    // Writing fails once the server has cut the connection, long before all 64 MB are through.
    EXPECT_THROW(
        for (int round = 0; round < 64; ++round) { pinging->write(pings); }, boost::system::system_error);
    EXPECT_EQ(next(), "closed 2");
}

TEST_F(EndpointTest, CutsOffTheFullestWhenAllTogetherHoldTooMuch) {
    m_Limits.unsentOfAll = 24 * megabyte;
    startServer();
    const auto silent = connect();
    // 16 MB are within the common limit, but the 12 MB for the next peer exceed it. The connection
    // with the most waiting has to go, and the other one gets everything.
    m_AtServer.queue()->push(std::string(16 * megabyte, ' '));
    const auto slow = connect();
    m_AtServer.queue()->push(std::string(12 * megabyte, ' '));
    m_AtServer.queue()->push("the last");
    EXPECT_EQ(next(), "closed 1");
    EXPECT_EQ(slow->readFrame().payload.size(), 12 * megabyte);
    EXPECT_EQ(slow->readFrame().payload, "the last");
}

TEST_F(EndpointTest, ReservesWhatArrivesAndNotWhatIsAnnounced) {
    m_Limits.unfinishedOfAll = megabyte;
    startServer();
    const auto whole = connect();
    const auto inParts = connect();
    // Two announcements of 30 MB, each below the limit for a single message, as a whole message
    // and as a last fragment. If they counted in full, they would break the common limit of 1 MB
    // at once.
    whole->write(RawPeer::header(RawPeer::Text, 30 * megabyte));
    inParts->write(RawPeer::frame(RawPeer::First, "x") + RawPeer::header(RawPeer::Last, 30 * megabyte));
    const auto other = connect();
    other->write(RawPeer::frame(RawPeer::Text, "nobody was cut off"));
    EXPECT_EQ(next(), "nobody was cut off");
    // One MB less than announced, so the message stays unfinished and what has arrived is what
    // breaks the limit.
    EXPECT_THROW(inParts->write(std::string(29 * megabyte, ' ')), boost::system::system_error);
    EXPECT_EQ(next(), "closed 2");
}

TEST_F(EndpointTest, TakesALimitedNumberOfConnections) {
    m_Limits.connections = 2;
    startServer();
    RawPeer inHandshake;
    // Takes one of the two places although it sends no handshake. It is never reported as opened,
    // which is why the second peer is connection 1.
    inHandshake.connectTo(m_Server->port());
    auto second = connect();
    EXPECT_THROW(RawPeer{m_Server->port()}, boost::system::system_error);
    second.reset();
    EXPECT_EQ(next(), "closed 1");
    connect();
}

TEST_F(EndpointTest, WaitsForAFreeFileDescriptor) {
    startServer();
    // Made before the limit falls, since no descriptor can be had afterwards.
    RawPeer peer;
    rlimit usual{};
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &usual), 0);
    // Descriptors that are open stay usable. The hard limit is kept, so that the soft one can be
    // raised again.
    const rlimit none{0, usual.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
    // Succeeds without the server, as the system completes connections for a listening socket. The
    // server then fails to accept this one until the limit is back.
    peer.connectTo(m_Server->port());
    m_Log.waitFor("failed accepting a connection: Too many open files");
    setrlimit(RLIMIT_NOFILE, &usual);
    peer.greet();
    EXPECT_EQ(next(), "opened");
    EXPECT_LT(m_Log.lines().size(), 15u) << "the server spins";
}

}  // namespace
}  // namespace qo::iface::adaptor::jsonws
