/*
 * Lets IPC stream clients talk to a server, and once to raw bytes, over loopback TCP. Both ends
 * turn callbacks from the adapters into short texts in their Events, and the test takes these in
 * order and compares them. A test needs the server or listener first, since a Client wants its
 * port and its constructor returns only when the connection stands.
 */
#include "Events.h"
#include "TcpPeer.h"
#include "WaitUntil.h"

#include <qo/base/ipc/IPCStreamClient.h>
#include <qo/base/ipc/IPCStreamServer.h>
#include <qo/base/ipc/SocketClientAdapter.h>
#include <qo/base/ipc/SocketServerAdapter.h>

#include <gtest/gtest.h>

#include <string>

namespace qo::base::ipc {
namespace {

// The numbers 1, 7 and 8 are the member ids that the expected texts show, as in "response 1/5
// 144".
const IPCRequest square{"Square", 1, {}, {}};
const IPCEvent tick{"Tick", 7, {}};
const IPCEvent tock{"Tock", 8, {}};

IPCInterface makeInterface() {
    IPCInterface interface;
    interface.addRequest(square);
    interface.addEvent(tick);
    interface.addEvent(tock);
    return interface;
}

class Server final : public IPCStreamServer {
public:
    Server() : IPCStreamServer(makeInterface(), typeid(Server)) {
        // The sender comes before start(), so that a request arriving at once can already be
        // answered.
        setStreamSender(adapter);
        adapter->start(*this);
    }
    // Runs before events and the adapter are destroyed, as callbacks still write there until the
    // adapter stops.
    ~Server() override { adapter->stop(); }

    Events events;
    const std::shared_ptr<SocketServerAdapter> adapter = SocketServerAdapter::create(typeid(Server), 0, 100);

private:
    bool handleRequest(unsigned client, IPCDecoder& decoder) override {
        std::uint32_t number = 0;
        // Returning false refuses the request, and the client gets a requestError with the same
        // member and sequence.
        if (!decoder.isMember(square) || !decoder.readUInt32(number)) {
            return false;
        }
        IPCEncoder response = IPCEncoder::forResponse(decoder);
        // The product wraps at 32 bits: 12 gives 144, but 65536 gives 0.
        response.addUInt32(number * number);
        send(client, response);
        return true;
    }
    void clientAttached(unsigned client, IPCDecoder& decoder) override {
        events.add(std::to_string(client) + " attached " + std::to_string(decoder.getPacket().member_id()));
    }
};

/// Tells each message as "kind member/sequence", and its number if it has one.
class Client final : public IPCStreamClient {
public:
    explicit Client(std::uint16_t port)
        : IPCStreamClient(typeid(Client)),
          m_Adapter(SocketClientAdapter::create(typeid(Client), "127.0.0.1", port)) {
        setStreamSender(m_Adapter);
        m_Adapter->setReceiver(this);
        m_Adapter->start();
        // Without this wait a test could send or attach before there is a connection.
        waitUntil([this] { return isConnected(); });
    }
    ~Client() override { m_Adapter->stop(); }

    Events events;

private:
    void onEvent(IPCDecoder& decoder) override { add("event ", decoder); }
    void onAttached(IPCDecoder& decoder) override { add("attached ", decoder); }
    void onAttachError(IPCDecoder& decoder) override { add("attachError ", decoder); }
    void onRequestError(IPCDecoder& decoder) override { add("requestError ", decoder); }
    void onResponse(IPCDecoder& decoder) override { add("response ", decoder); }

    void add(const std::string& kind, IPCDecoder& decoder) {
        const IPC::Packet& packet = decoder.getPacket();
        std::uint32_t number = 0;
        // A message without a number, such as a refusal, gets no suffix: "requestError 1/5".
        const std::string content = decoder.readUInt32(number) ? " " + std::to_string(number) : "";
        events.add(kind + std::to_string(packet.member_id()) + "/" + std::to_string(packet.sequence()) + content);
    }

    const std::shared_ptr<SocketClientAdapter> m_Adapter;
};

TEST(IPCStream, ARequestIsAnsweredOrRefused) {
    const Server server;
    Client client(server.adapter->getPort());
    IPCEncoder request = IPCEncoder::forRequest(square, 5);
    EXPECT_TRUE(client.send(request));  // without its argument
    // Adds to the encoder that was sent already, so both requests carry sequence 5 and only the
    // second has a number.
    request.addUInt32(12);
    EXPECT_TRUE(client.send(request));
    EXPECT_EQ(client.events.next(), "requestError 1/5");
    EXPECT_EQ(client.events.next(), "response 1/5 144");
}

TEST(IPCStream, AnEventGoesOnceToEachClientThatHasAttachedToIt) {
    Server server;
    Client eager(server.adapter->getPort());
    Client choosy(server.adapter->getPort());
    // Attaching to tick twice is confirmed twice, yet must not double the events: below, one
    // "event 7/0" is followed directly by "event 8/0".
    for (const IPCEvent& event : {tick, tick, tock}) {
        eager.attach(event);
        EXPECT_EQ(eager.events.next(), "attached " + std::to_string(event.id) + "/0");
    }
    choosy.attach({"Unknown", 9, {}});
    choosy.attach(tock);
    EXPECT_EQ(choosy.events.next(), "attachError 9/0");
    EXPECT_EQ(choosy.events.next(), "attached 8/0");
    // Clients are numbered as they connect, eager 0 and choosy 1. The unknown event 9 leaves no
    // text here.
    for (const char* attached : {"0 attached 7", "0 attached 7", "0 attached 8", "1 attached 8"}) {
        EXPECT_EQ(server.events.next(), attached);
    }
    EXPECT_EQ(server.getClientCount(), 2);

    // Tick goes out first, so choosy would see it before tock if it got it wrongly.
    server.broadcast(IPCEncoder::forEvent(tick));
    server.broadcast(IPCEncoder::forEvent(tock));
    EXPECT_EQ(eager.events.next(), "event 7/0");
    EXPECT_EQ(eager.events.next(), "event 8/0");
    EXPECT_EQ(choosy.events.next(), "event 8/0");
}

TEST(IPCStream, AFrameCutByALostConnectionDoesNotSwallowTheNext) {
    Listener listener;
    Client client(listener.getPort());
    std::string frame;
    IPCEncoder::encodeAttached(frame, 7);
    // This Peer lives for one statement: it takes the connection, writes four bytes and closes. If
    // the client kept them, the whole frame from the second connection would be read as their
    // continuation.
    Peer(listener).write(frame.substr(0, 4));
    Peer second(listener);
    second.write(frame);
    EXPECT_EQ(client.events.next(), "attached 7/0");
}

}  // namespace
}  // namespace qo::base::ipc
