#include "Transport.h"

#include <qo/iface/adaptor/jsonws/IEndpoint.h>

#include <boost/asio.hpp>
#include <websocketpp/base64/base64.hpp>
#include <websocketpp/sha1/sha1.hpp>

#include <atomic>
#include <map>
#include <thread>

namespace qo::iface::adaptor::jsonws {
namespace {

using boost::asio::ip::tcp;

/// Keeps the queues, and writes down what happens: "opened", "closed" and the texts.
class Recorder final : public IConnectionUser {
public:
    ConnectionId connectionOpened(std::shared_ptr<IMessageQueue> queue) override {
        const std::lock_guard lock(m_Mutex);
        m_Queues.push_back(std::move(queue));
        events.add("opened");
        return static_cast<ConnectionId>(m_Queues.size());
    }
    void textReceived(ConnectionId, std::string text) override { events.add(std::move(text)); }
    void connectionClosed(ConnectionId) override { events.add("closed"); }
    bool mayRead(ConnectionId) override { return true; }

    std::shared_ptr<IMessageQueue> queue() {
        const std::lock_guard lock(m_Mutex);
        return m_Queues.back();
    }

    Events events;

private:
    std::mutex m_Mutex;
    std::vector<std::shared_ptr<IMessageQueue>> m_Queues;  // guarded by m_Mutex
};

/// The other end of a connection, byte by byte.
class RawPeer {
public:
    void connectTo(std::uint16_t port) {
        m_Socket.connect(tcp::endpoint(boost::asio::ip::address_v4::loopback(), port));
        write(
            "GET / HTTP/1.1\r\nHost: here\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
            "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\nSec-WebSocket-Version: 13\r\n\r\n");
        readHead();
    }

    void accept(tcp::acceptor& acceptor) {
        acceptor.accept(m_Socket);
        const std::string head = readHead();
        const std::string name = "Sec-WebSocket-Key: ";
        const auto begin = head.find(name) + name.size();
        const std::string key =
            head.substr(begin, head.find('\r', begin) - begin) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
        unsigned char hash[20];
        websocketpp::sha1::calc(key.data(), key.size(), hash);
        write(
            "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Accept: " +
            websocketpp::base64_encode(hash, sizeof hash) + "\r\n\r\n");
    }

    void write(const std::string& bytes) { boost::asio::write(m_Socket, boost::asio::buffer(bytes)); }
    std::string read(std::size_t size) {
        std::string bytes(size, '\0');
        boost::asio::read(m_Socket, boost::asio::buffer(bytes));
        return bytes;
    }
    void close() { m_Socket.close(); }

private:
    std::string readHead() {
        std::string head;
        boost::asio::read_until(m_Socket, boost::asio::dynamic_buffer(head), "\r\n\r\n");
        return head;
    }

    boost::asio::io_context m_Context;
    tcp::socket m_Socket{m_Context};
};

const std::string goodbye =
    "\x03\xe9"
    "bye bye...";  // 1001, going away

TEST(EndpointTest, KeepsTheOrderOfEachThread) {
    constexpr int threadCount = 4;
    constexpr int textCount = 2000;
    Recorder atServer;
    Recorder atClient;
    const auto server = makeWebsocketServer(atServer, 0);
    ASSERT_TRUE(server->start());
    const auto client = makeWebsocketClient(atClient, "ws://127.0.0.1:" + std::to_string(server->port()));
    ASSERT_TRUE(client->start());
    ASSERT_EQ(atServer.events.next(), "opened");
    ASSERT_EQ(atClient.events.next(), "opened");
    for (const auto& [from, to] : {std::pair(&atServer, &atClient), std::pair(&atClient, &atServer)}) {
        std::vector<std::thread> threads;
        for (int thread = 0; thread < threadCount; ++thread) {
            threads.emplace_back([queue = from->queue(), thread] {
                for (int text = 0; text < textCount; ++text) {
                    queue->push(std::to_string(thread) + ' ' + std::to_string(text));
                }
            });
        }
        std::map<std::string, int> received;
        for (int text = 0; text < threadCount * textCount; ++text) {
            const std::string event = to->events.next();
            ASSERT_EQ(std::stoi(event.substr(2)), received[event.substr(0, 1)]++);
        }
        for (auto& thread : threads) {
            thread.join();
        }
    }
}

TEST(EndpointTest, SaysGoodbye) {
    Recorder atServer;
    auto server = makeWebsocketServer(atServer, 0);
    ASSERT_TRUE(server->start());
    RawPeer browser;
    browser.connectTo(server->port());
    ASSERT_EQ(atServer.events.next(), "opened");
    const auto ending = std::async(std::launch::async, [&server] { server.reset(); });
    EXPECT_EQ(browser.read(14), "\x88\x0c" + goodbye);
    browser.close();
    ending.wait();
    EXPECT_EQ(atServer.events.next(), "closed");
    atServer.queue()->push("to nobody");

    boost::asio::io_context context;
    tcp::acceptor acceptor(context, tcp::endpoint(boost::asio::ip::address_v4::loopback(), 0));
    Recorder atClient;
    auto client = makeWebsocketClient(atClient, "ws://127.0.0.1:" + std::to_string(acceptor.local_endpoint().port()));
    ASSERT_TRUE(client->start());
    RawPeer businessLogic;
    businessLogic.accept(acceptor);
    ASSERT_EQ(atClient.events.next(), "opened");
    client.reset();  // doesn't wait for the answer
    std::string frame = businessLogic.read(18);
    EXPECT_EQ(frame.substr(0, 2), "\x88\x8c");
    const std::string mask = frame.substr(2, 4);
    EXPECT_NE(mask, std::string(4, '\0'));
    for (std::size_t index = 6; index < frame.size(); ++index) {
        frame[index] = static_cast<char>(frame[index] ^ mask[(index - 6) % 4]);
    }
    EXPECT_EQ(frame.substr(6), goodbye);
    atClient.queue()->push("to nobody");
}

TEST(EndpointTest, LeavesAPortThatIsTaken) {
    Recorder recorder;
    const auto first = makeWebsocketServer(recorder, 0);
    ASSERT_TRUE(first->start());
    EXPECT_FALSE(makeWebsocketServer(recorder, first->port())->start());
}

TEST(EndpointTest, CutsOffAPeerThatReadsNothing) {
    Recorder atServer;
    const auto server = makeWebsocketServer(atServer, 0);
    ASSERT_TRUE(server->start());
    RawPeer peer;
    peer.connectTo(server->port());
    ASSERT_EQ(atServer.events.next(), "opened");
    const std::string text(8 * 1024 * 1024, ' ');
    for (int megabytes = 0; megabytes < 160; megabytes += 8) {
        atServer.queue()->push(text);
    }
    EXPECT_EQ(atServer.events.next(), "closed");
}

class FloodTest : public Transport {};

TEST_F(FloodTest, FinishesWhileAPeerSendsOnAndOn) {
    m_Task->addWebsocketServer(0);
    boot();
    RawPeer peer;
    peer.connectTo(m_Task->port());

    // A megabyte of blanks each: a text frame, masked with zeros.
    const std::string frame = std::string("\x81\xff\0\0\0\0\0\x10\0\0\0\0\0\0", 14) + std::string(1024 * 1024, ' ');
    std::promise<void> isFlooded;
    std::thread flood([&] {
        for (int sent = 0; sent < 32; ++sent) {
            peer.write(frame);
            if (sent == 8) {
                isFlooded.set_value();
            }
        }
        while (peer.read(1) != "\x88") {  // the answers, and then the goodbye
        }
        peer.close();
    });
    isFlooded.get_future().wait();
    finish();
    flood.join();
}

}  // namespace
}  // namespace qo::iface::adaptor::jsonws
