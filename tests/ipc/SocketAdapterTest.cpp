#include "Peer.h"

#include <qo/base/config/Configuration.h>
#include <qo/base/ipc/SocketClientAdapter.h>
#include <qo/base/ipc/SocketServerAdapter.h>

#include <gmock/gmock.h>

#include <future>
#include <string>

namespace qo::base::ipc {
namespace {

struct Owner {};

// Answers each piece that arrives, until one says "bye".
class Echo final : public IServerStreamReceiver {
public:
    explicit Echo(SocketServerAdapter& adapter) : m_Adapter(adapter) {}

    void clientConnected(unsigned) override {}
    bool receive(unsigned client, std::string_view data) override {
        m_Adapter.send(client, std::string(data));
        return data != "bye";
    }
    void clientDisconnected(unsigned) override {}

private:
    SocketServerAdapter& m_Adapter;
};

// Pieces that tell when one is missing, cut or out of place.
std::string piece(unsigned number) {
    std::string text = std::to_string(number);
    text.resize(60000, static_cast<char>('a' + number % 26));
    return text;
}

TEST(SocketClientAdapter, ConnectsAgainAfterALostConnection) {
    Listener listener;
    const auto adapter = SocketClientAdapter::create(typeid(Owner), "127.0.0.1", listener.getPort(), 10);
    EXPECT_FALSE(adapter->send("nobody is there"));

    std::promise<void> connections[2];
    adapter->start([&, next = connections]() mutable { (next++)->set_value(); });
    for (std::promise<void>& connected : connections) {
        Peer peer(listener);
        connected.get_future().wait();
        EXPECT_TRUE(adapter->send("hello"));
        EXPECT_EQ(peer.read(5), "hello");
    }
    waitUntil([&] { return !adapter->isConnected(); });
    EXPECT_FALSE(adapter->send("nobody is there any more"));
}

TEST(SocketClientAdapter, RefusesWhatAPeerDoesNotReadAndNeverWaits) {
    Listener listener;
    const auto adapter = SocketClientAdapter::create(typeid(Owner), "127.0.0.1", listener.getPort(), 10);
    adapter->start([] {});
    Peer peer(listener);
    waitUntil([&] { return adapter->isConnected(); });

    unsigned accepted = 0;
    while (accepted < 100000 && adapter->send(piece(accepted))) {
        ++accepted;
    }
    ASSERT_LT(accepted, 100000);
    for (unsigned number = 0; number < accepted; ++number) {
        ASSERT_EQ(peer.read(60000), piece(number));
    }
}

TEST(SocketServerAdapter, ServesClientsSeparately) {
    const auto adapter = SocketServerAdapter::create(typeid(Owner), 0, 10);
    Echo echo(*adapter);
    Peer early(adapter->getPort());
    adapter->start(echo);
    Peer late(adapter->getPort());
    late.write("late");
    EXPECT_EQ(late.read(4), "late");
    early.write("early");
    EXPECT_EQ(early.read(5), "early");

    early.write("bye");
    early.readAll();
    waitUntil([&] { return adapter->getClientCount() == 1; });
    late.write("still here");
    EXPECT_EQ(late.read(10), "still here");
}

TEST(SocketServerAdapter, IsNotMadeForAPortInUse) {
    Listener listener;
    EXPECT_EQ(SocketServerAdapter::create(typeid(Owner), listener.getPort(), 10), nullptr);
}

TEST(SocketServerAdapter, WaitsForTheReaderInModeSync) {
    config::Configuration::loadString("[main]\nsocket_transfer_mode=SYNC\n");
    const auto adapter = SocketServerAdapter::create(typeid(Owner), 0, 1);
    config::Configuration::clear();
    Echo echo(*adapter);
    adapter->start(echo);
    Peer peer(adapter->getPort());
    waitUntil([&] { return adapter->getClientCount() == 1; });

    const unsigned pieces = 200;  // far more than the operating system buffers
    auto writing = std::async(std::launch::async, [&] {
        for (unsigned number = 0; number < pieces; ++number) {
            adapter->sendToAll(piece(number));
        }
    });
    for (unsigned number = 0; number < pieces; ++number) {
        ASSERT_EQ(peer.read(60000), piece(number));
    }
}

}  // namespace
}  // namespace qo::base::ipc
