/*
 * Tests the socket client and server adapters over real loopback connections, against raw peers
 * and against each other. Their callbacks arrive as texts in one Events object, the server's led
 * by the client's number, and the test thread takes them from there to keep in step with the
 * adapters' threads. What has no callback is checked through the recorded log. A few tests leave
 * the adapters out and call asyncConnect() directly.
 */
#include "Events.h"
#include "ForkedChild.h"
#include "InheritedDescriptors.h"
#include "LogRecorder.h"
#include "NameService.h"
#include "ResidentMemory.h"
#include "TcpPeer.h"

#include <qo/base/config/Configuration.h>
#include <qo/base/ipc/SocketClientAdapter.h>
#include <qo/base/ipc/SocketServerAdapter.h>
#include <qo/base/ipc/Sockets.h>

#include <gmock/gmock.h>

#include <array>
#include <future>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

namespace qo::base::ipc {
namespace {

struct Owner {};

/// Makes an event of each callback. The piece "bye" closes its connection.
struct Receiver final : IClientStreamReceiver, IServerStreamReceiver {
    void connected() override { events.add("connected"); }
    bool receive(std::string_view data) override {
        events.add(std::string(data));
        return data != "bye";
    }
    void disconnected() override { events.add("disconnected"); }

    void clientConnected(unsigned client) override { events.add(std::to_string(client) + " connected"); }
    bool receive(unsigned client, std::string_view data) override {
        events.add(std::to_string(client) + " " + std::string(data));
        return data != "bye";
    }
    void clientDisconnected(unsigned client) override { events.add(std::to_string(client) + " disconnected"); }

    Events events;
};

/// Pieces that tell when one is missing, cut or out of place.
std::string piece(unsigned number) {
    std::string text = std::to_string(number);
    // Fills up to 60000 bytes with a letter that changes from piece to piece: 27 is "27" and then
    // only b, since 27 % 26 is 1.
    text.resize(60000, static_cast<char>('a' + number % 26));
    return text;
}

class SocketAdapterTest : public testing::Test {
protected:
    std::unique_ptr<SocketClientAdapter> startClient(std::uint16_t port, const char* host = "127.0.0.1") {
        auto adapter = SocketClientAdapter::create(typeid(Owner), host, port, 10);
        // Set before start(), so that the first "connected" has a receiver.
        adapter->setReceiver(&m_Receiver);
        adapter->start();
        return adapter;
    }

    std::unique_ptr<SocketServerAdapter> startServer(const std::string& transferMode, bool runThread = true) {
        // The configuration is global. It is loaded just for create() and cleared before start(),
        // so the mode has to be read during creation.
        config::Configuration::loadString("[main]\nsocket_transfer_mode=" + transferMode + "\n");
        // Port 0 lets the system choose a free one, which getPort() then tells.
        auto adapter = SocketServerAdapter::create(typeid(Owner), 0, 10);
        config::Configuration::clear();
        adapter->start(m_Receiver, runThread);
        return adapter;
    }

    LogRecorder m_Log{"qo::base::ipc::"};
    // Adapters keep using this receiver. The tests hold them in local variables, which are gone
    // before the fixture is.
    Receiver m_Receiver;
    Events& m_Events = m_Receiver.events;
    Listener m_Listener;
};

TEST_F(SocketAdapterTest, TheClientConnectsAgainAfterALostConnection) {
    const auto adapter = startClient(m_Listener.getPort());
    for (int connection = 0; connection < 2; ++connection) {
        {
            // The end of this block closes the connection, and the second turn accepts the one
            // that the client makes by itself afterwards.
            Peer peer(m_Listener);
            EXPECT_EQ(m_Events.next(), "connected");
            EXPECT_TRUE(adapter->send("question"));
            EXPECT_EQ(peer.read(8), "question");
            peer.write("answer");
            EXPECT_EQ(m_Events.next(), "answer");
        }
        EXPECT_EQ(m_Events.next(), "disconnected");
    }
}

TEST_F(SocketAdapterTest, TheClientCanStopAndStartAgain) {
    auto adapter = startClient(m_Listener.getPort());
    EXPECT_EQ(m_Events.next(), "connected");
    adapter->stop();
    // The callback has to be through when stop() returns, so the events are taken at once.
    EXPECT_THAT(m_Events.take(), ElementsAre("disconnected"));
    // The listener hadn't accepted the first connection yet. It is still in line, already closed
    // from the other side.
    EXPECT_EQ(Peer(m_Listener).readAll(), "");
    EXPECT_FALSE(adapter->isRunning());
    EXPECT_FALSE(adapter->send("nobody is there"));
    const std::string address = "127.0.0.1:" + std::to_string(m_Listener.getPort());
    EXPECT_THAT(m_Log.takeTexts(), ElementsAre("Start", "Try connect " + address, "Connected to " + address));

    adapter->start();
    EXPECT_EQ(m_Events.next(), "connected");
    adapter.reset();
    // Unlike stop(), destroying a running adapter reports no "disconnected".
    EXPECT_TRUE(m_Events.empty());
}

TEST_F(SocketAdapterTest, TheClientRefusesWhatAPeerDoesNotReadAndNeverWaits) {
    const auto adapter = startClient(m_Listener.getPort());
    Peer peer(m_Listener);
    m_Events.waitFor("connected");

    unsigned accepted = 0;
    // The peer reads nothing yet, so send() must at some point return false instead of blocking.
    // The bound ends the loop if it never does.
    while (accepted < 100000 && adapter->send(piece(accepted))) {
        ++accepted;
    }
    ASSERT_LT(accepted, 100000);
    for (unsigned number = 0; number < accepted; ++number) {
        // What was accepted before the refusal arrives whole and in order.
        ASSERT_EQ(peer.read(60000), piece(number));
    }
}

TEST_F(SocketAdapterTest, AFlushWaitsNeitherForAnAbsentPeerNorEndlesslyForASlowOne) {
    const auto start = std::chrono::steady_clock::now();
    // Nobody listens on this port, so the flush has nothing to wait for and must not use up its 60
    // seconds; the limit of 30 at the end covers both halves.
    startClient(ReservedPort().get())->flush(60s);

    const auto adapter = startClient(m_Listener.getPort());
    m_Events.waitFor("connected");
    // 30 MB that nobody reads, far more than the system's socket buffers take, so the flush can
    // end only by its timeout.
    EXPECT_TRUE(adapter->send(std::string(30'000'000, 'x')));
    adapter->flush(10ms);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 30s);
}

TEST_F(SocketAdapterTest, TheClientDoesNotWaitForTheNameService) {
    auto adapter = startClient(m_Listener.getPort(), "slow.test");
    ASSERT_EQ(lookups.next(), "begun");
    adapter.reset();
    // The lookup hasn't ended, although the adapter is destroyed already. So the destructor didn't
    // wait for it.
    EXPECT_TRUE(lookups.empty());
    // Lets the lookup end after its adapter is gone, which must do no harm; the next client
    // connects as usual.
    lookupMayEnd.add("now");
    EXPECT_EQ(lookups.next(), "ended");

    adapter = startClient(m_Listener.getPort(), "here.test");
    EXPECT_EQ(m_Events.next(), "connected");
}

TEST_F(SocketAdapterTest, TheServerServesClientsSeparately) {
    // With false no thread serves the port yet, but the system already completes the early
    // client's connect.
    const auto adapter = startServer("async", false);
    Peer early(adapter->getPort());
    adapter->runServiceThread();
    EXPECT_EQ(m_Events.next(), "0 connected");
    // The first line has the requested port 0, the second the real one. A number is given out when
    // accepting begins, hence client 1 before anybody has come.
    EXPECT_THAT(m_Log.takeTexts(),
                ElementsAre("Start BoostSocketServerAdapter on port 0 transfer mode 1",
                            "Start BoostSocketServerAdapter Server on port " + std::to_string(adapter->getPort()),
                            "runServiceThread", "startAccept() on client 0", "handleAccept() for client 0",
                            "startAccept() on client 1"));
    Peer late(adapter->getPort());
    late.write("hello");
    m_Events.waitFor("1 hello");
    adapter->send(0, "to the early one");
    adapter->send(1, "to the late one");
    // There is no client 2, and the call must leave the other two alone.
    adapter->send(2, "to nobody");
    EXPECT_EQ(early.read(16), "to the early one");
    EXPECT_EQ(late.read(15), "to the late one");

    // The receiver answers "bye" with false, which closes this connection only.
    early.write("bye");
    EXPECT_EQ(early.readAll(), "");
    m_Events.waitFor("0 disconnected");
    EXPECT_EQ(adapter->getClientCount(), 1);

    adapter->stop();
    EXPECT_EQ(late.readAll(), "");
    EXPECT_EQ(adapter->getClientCount(), 0);
    // stop() has closed the late connection, but reports no "1 disconnected".
    EXPECT_TRUE(m_Events.empty());
}

TEST_F(SocketAdapterTest, TheServerClosesConnectionsBeyondItsLimit) {
    const auto adapter = startServer("async_queue");
    std::vector<Peer> peers;
    while (peers.size() < SocketServerAdapter::maxClients) {
        peers.emplace_back(adapter->getPort());
    }
    m_Events.waitFor("63 connected");
    // The connection is accepted and then closed without a byte, so the peer sees its end and not
    // a refused connect.
    EXPECT_EQ(Peer(adapter->getPort()).readAll(), "");
    EXPECT_TRUE(m_Log.has("WARN Client 64 is refused: there are 64 connections already"));

    peers.pop_back();
    EXPECT_EQ(m_Events.next(), "63 disconnected");
    peers.emplace_back(adapter->getPort());
    // Numbers aren't used again: 63 has left, and the refused connection used up 64.
    EXPECT_EQ(m_Events.next(), "65 connected");
}

TEST_F(SocketAdapterTest, ClientsThatReadNothingShareWhatWaitsForThem) {
    const auto adapter = startServer("async_queue");
    std::vector<Peer> peers;
    while (peers.size() < 20) {
        peers.emplace_back(adapter->getPort());
    }
    m_Events.waitFor("19 connected");
    const long before = residentMegabytes();
    for (int number = 0; number < 20; ++number) {
        adapter->sendToAll(std::string(2'000'000, 'x'));
    }
    // The 20 messages make 40 MB if the clients share them. A copy for each of the 20 clients
    // would make 800 MB.
    EXPECT_LT(residentMegabytes() - before, 100);
}

TEST_F(SocketAdapterTest, NoServerIsMadeForAPortInUse) {
    EXPECT_EQ(SocketServerAdapter::create(typeid(Owner), m_Listener.getPort(), 10), nullptr);
}

TEST_F(SocketAdapterTest, APortIsFreeAgainWhileAChildProcessHoldsTheOldSocket) {
    auto adapter = startServer("async_queue");
    const auto port = adapter->getPort();
    // Forked while the server listens, so the child has a copy of the socket that stays open after
    // reset().
    const ForkedChild child;
    adapter.reset();
    EXPECT_NE(SocketServerAdapter::create(typeid(Owner), port, 10), nullptr);
}

TEST_F(SocketAdapterTest, BothEndsNoticeAPeerThatHasLostPower) {
    const auto server = startServer("async_queue");
    const auto client = startClient(server->getPort());
    // The two ends report from different threads, so either may come first.
    EXPECT_THAT((std::array{m_Events.next(), m_Events.next()}), UnorderedElementsAre("connected", "0 connected"));
    int ends = 0;
    for (int descriptor = 0; descriptor < 1024; ++descriptor) {
        sockaddr_in peer{};
        socklen_t size = sizeof(peer);
        // Only connected sockets have a peer, so the listening ones are passed over. That leaves
        // the client's and the server's end of one connection, the two expected below.
        if (::getpeername(descriptor, reinterpret_cast<sockaddr*>(&peer), &size) == 0 && peer.sin_family == AF_INET) {
            int isChecked = 0;
            size = sizeof(isChecked);
            ::getsockopt(descriptor, SOL_SOCKET, SO_KEEPALIVE, &isChecked, &size);
            EXPECT_NE(isChecked, 0);
            ++ends;
        }
    }
    EXPECT_EQ(ends, 2);
}

TEST_F(SocketAdapterTest, AStartedProgramInheritsNoSocket) {
    // Taken with the fixture's listener already open, so that a difference can come only from the
    // adapters.
    const auto before = inheritedDescriptors();
    const auto server = startServer("async_queue");
    const auto client = startClient(server->getPort());
    EXPECT_THAT((std::array{m_Events.next(), m_Events.next()}), UnorderedElementsAre("connected", "0 connected"));
    EXPECT_EQ(inheritedDescriptors(), before);
}

using boost::asio::ip::tcp;

// The socket type is a parameter so that a test can put in one with a behaviour of its own.
template <class Socket = tcp::socket>
boost::system::error_code connectTo(const std::vector<tcp::endpoint>& addresses, bool isClosed = false) {
    boost::asio::io_context context;
    Socket socket(context);
    std::optional<boost::system::error_code> result;
    asyncConnect(socket, tcp::resolver::results_type::create(addresses.begin(), addresses.end(), "", ""),
                 [&](const boost::system::error_code& error) { result = error; });
    if (isClosed) {
        // Closes after the attempt has begun but before run() lets any handler be called.
        socket.close();
    }
    context.run();
    // Throws if the handler was never called, which fails the test.
    return result.value();
}

TEST_F(SocketAdapterTest, ConnectingGoesOnToTheNextAddressUnlessTheSocketIsClosed) {
    const tcp::endpoint open(boost::asio::ip::make_address("127.0.0.1"), m_Listener.getPort());
    const tcp::endpoint refusing(boost::asio::ip::make_address("127.0.0.2"), m_Listener.getPort());
    EXPECT_EQ(connectTo({}), boost::asio::error::not_found);
    EXPECT_EQ(connectTo({refusing}), boost::asio::error::connection_refused);
    EXPECT_EQ(connectTo({refusing, open}), boost::system::error_code());
    // The second address would answer, so this result shows that a closed socket stops the
    // sequence.
    EXPECT_EQ(connectTo({refusing, open}, true), boost::asio::error::operation_aborted);
}

TEST_F(SocketAdapterTest, ConnectingSoonGivesUpASilentAddress) {
    tcp::acceptor full(peerContext, tcp::v4());
    full.bind({boost::asio::ip::address_v4::loopback(), 0});
    full.listen(0);
    // Takes the only place in the queue of an acceptor that never accepts. Linux then leaves
    // further attempts without an answer instead of refusing them.
    const Peer onlyOne(full.local_endpoint().port());
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(connectTo({full.local_endpoint(), {boost::asio::ip::address_v4::loopback(), m_Listener.getPort()}}),
              boost::system::error_code());
    // Linux by itself would go on trying for about two minutes, so the attempt must have a shorter
    // limit of its own.
    EXPECT_LT(std::chrono::steady_clock::now() - start, 30s);
}

/// Gets the port that it connects to for its own end. Linux gives it to one attempt in thousands.
struct UnluckySocket : tcp::socket {
    using tcp::socket::socket;

    template <class Handler>
    void async_connect(const tcp::endpoint& peer, Handler handler) {
        // With the same address and port at both ends TCP can connect a socket to itself. The
        // socket has to be open by now, or bind() throws.
        bind(peer);
        tcp::socket::async_connect(peer, std::move(handler));
    }
};

TEST_F(SocketAdapterTest, AClientNeverConnectsToItself) {
    const tcp::endpoint nobody(boost::asio::ip::address_v4::loopback(), ReservedPort().get());
    // With no listener on the port, only a connection to itself could succeed, and that has to
    // count as refused.
    EXPECT_EQ(connectTo<UnluckySocket>({nobody}), boost::asio::error::connection_refused);
    EXPECT_EQ(connectTo<UnluckySocket>({nobody}), boost::asio::error::connection_refused) << "the port is still taken";
}

TEST_F(SocketAdapterTest, BothGoOnAfterAnExceptionFromAnyCallback) {
    // Each event now throws its own text, which the adapters are expected to log after "IOService:
    // ". The log therefore takes the place of the events here.
    m_Events.hook = [](const std::string& event) { throw std::runtime_error(event); };
    const auto server = startServer("async_queue");
    const auto client = startClient(server->getPort());
    m_Log.waitFor("IOService: connected");
    m_Log.waitFor("IOService: 0 connected");
    for (const std::string text : {"one", "two"}) {
        client->send(text);
        m_Log.waitFor("IOService: 0 " + text);
        server->send(0, text);
        m_Log.waitFor("IOService: " + text);
    }
    server->stop();
    m_Log.waitFor("IOService: disconnected");
    server->runServiceThread();
    // Number 1 was given to the accept that was pending when the server stopped, so the client
    // comes back as 2.
    m_Log.waitFor("IOService: 2 connected");
}

TEST_F(SocketAdapterTest, ModeSyncWaitsForAReader) {
    // In capitals, unlike the next test: the mode is accepted either way.
    const auto adapter = startServer("SYNC");
    Peer peer(adapter->getPort());
    m_Events.waitFor("0 connected");

    const unsigned pieces = 200;  // far more than the operating system buffers
    // Needs a thread of its own, because sendToAll() blocks in this mode until the peer below
    // reads.
    const auto writing = std::async(std::launch::async, [&] {
        for (unsigned number = 0; number < pieces; ++number) {
            adapter->sendToAll(piece(number));
        }
    });
    for (unsigned number = 0; number < pieces; ++number) {
        // Compares with == so that a failure doesn't print two texts of 60000 characters.
        ASSERT_TRUE(peer.read(60000) == piece(number)) << number;
    }
}

TEST_F(SocketAdapterTest, ModeSyncDropsAClientThatHasStoppedReading) {
    const auto adapter = startServer("sync");
    const Peer peer(adapter->getPort());
    m_Events.waitFor("0 connected");
    // 60 MB for a peer that never reads. The first call that finds no room gives up the client,
    // and the remaining ones have nobody to send to, so the loop ends.
    for (unsigned number = 0; number < 1000; ++number) {
        adapter->sendToAll(piece(number));
    }
    EXPECT_EQ(m_Events.next(), "0 disconnected");
    EXPECT_TRUE(m_Log.has("WARN Client 0 doesn't read, its connection is closed"));
}

}  // namespace
}  // namespace qo::base::ipc
