/*
 * Implements both ends of a JSON exchange over WebSocket, each with an event loop on its own
 * thread. An Endpoint sets its handlers, opens or listens, and only then starts the loop; its
 * destructor ends the loop before the members go. A request is written on the caller's thread,
 * answered on the server's loop, and matched on the client's loop to the caller's context by its
 * token, which the server sends back unchanged. Published texts are posted to the server's loop,
 * which owns the set of peers.
 */
#include "Lean.h"

#include <boost/asio/post.hpp>
#include <json/reader.h>
#include <json/writer.h>
#include <pthread.h>
#include <websocketpp/client.hpp>
#include <websocketpp/config/asio_no_tls.hpp>
#include <websocketpp/config/asio_no_tls_client.hpp>
#include <websocketpp/random/none.hpp>
#include <websocketpp/server.hpp>

#include <array>
#include <atomic>
#include <ctime>
#include <future>
#include <set>
#include <thread>
#include <utility>

namespace lean {
namespace {

using Handle = websocketpp::connection_hdl;
using websocketpp::frame::opcode::text;

constexpr char lifecycle[] = "com.corvane.navigation.Lifecycle";

Json::Value read(const std::string& message) {
    // One reader per thread, as the server's and the client's loops parse at the same time when
    // both live in one process.
    thread_local const std::unique_ptr<Json::CharReader> reader(Json::CharReaderBuilder().newCharReader());
    Json::Value value;
    reader->parse(message.data(), message.data() + message.size(), &value, nullptr);
    return value;
}

std::string write(const Json::Value& message) {
    // Per thread as well: getVersion writes on whichever thread calls it.
    thread_local Json::FastWriter writer;
    return writer.write(message);
}

/// The client's masks are zeros: websocketpp's own generator asks the processor for each message, which takes longer
/// than all the rest on some virtual machines.
struct ClientConfig : websocketpp::config::asio_client {
    using rng_type = websocketpp::random::none::int_generator<std::uint32_t>;
};

/// An event loop on a thread of its own.
template <class WebSocket>
class Loop {
protected:
    Loop() {
        m_WebSocket.clear_access_channels(websocketpp::log::alevel::all);
        m_WebSocket.clear_error_channels(websocketpp::log::elevel::all);
        m_WebSocket.init_asio();
    }

    // Call it after the handlers are set and after listening or connecting has begun: an event
    // loop without work returns at once, and the thread would end.
    void run() {
        m_Thread = std::thread([this] { m_WebSocket.run(); });
    }

    // Stopping makes run() return, and the join makes sure that no handler is still running. The
    // derived destructors must call this themselves, since their handlers use members that are
    // gone by the time this base is destroyed.
    void end() {
        m_WebSocket.stop();
        m_Thread.join();
    }

    // Asks for the CPU time of the loop's thread, not the caller's, so it can be read from outside
    // while the loop runs. 2 s and 500 ns become 2,000,000,500 ns.
    std::chrono::nanoseconds threadTime() {
        clockid_t clock{};
        timespec time{};
        pthread_getcpuclockid(m_Thread.native_handle(), &clock);
        clock_gettime(clock, &time);
        return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
    }

    void sendAtOnce(const Handle& handle) {
        // Turns off Nagle's algorithm, which could hold back a small message until earlier ones
        // are acknowledged and so distort the times.
        m_WebSocket.get_con_from_hdl(handle)->get_raw_socket().set_option(boost::asio::ip::tcp::no_delay(true));
    }

    WebSocket m_WebSocket;

private:
    std::thread m_Thread;
};

}  // namespace

class Server::Endpoint : Loop<websocketpp::server<websocketpp::config::asio>> {
public:
    Endpoint() {
        m_WebSocket.set_open_handler([this](const Handle& handle) {
            sendAtOnce(handle);
            m_Peers.insert(handle);
        });
        m_WebSocket.set_close_handler([this](const Handle& handle) { m_Peers.erase(handle); });
        m_WebSocket.set_message_handler(
            [this](const Handle& handle, const auto& message) { received(handle, read(message->get_payload())); });
        // Port 0 lets the system choose a free one, which url() reads back from the socket. Only
        // this machine can connect.
        m_WebSocket.listen(boost::asio::ip::tcp::endpoint(boost::asio::ip::address_v4::loopback(), 0));
        m_WebSocket.start_accept();
        run();
    }
    ~Endpoint() { end(); }

    using Loop::threadTime;

    std::string url() {
        boost::system::error_code error;
        return "ws://127.0.0.1:" + std::to_string(m_WebSocket.get_local_endpoint(error).port());
    }

    void publish(const std::string& message) {
        // The message is copied into the job, because the caller's string may be gone when the
        // loop gets to it. Posting also keeps m_Peers free of locks.
        boost::asio::post(m_WebSocket.get_io_service(), [this, message] {
            for (const auto& handle : m_Peers) {
                m_WebSocket.send(handle, message, text);
            }
        });
    }

private:
    void received(const Handle& handle, const Json::Value& message) {
        if (message["type"] != "request") {
            return;
        }
        Json::Value answer(Json::objectValue);
        answer["type"] = "result";
        answer["component"] = message["component"];
        answer["method"] = message["method"];
        // The client's GetVersion names DuvodarUD as its component and so gets the version.
        answer["args"] = message["component"] == "" ? offer() : version();
        answer["token"] = message["token"];
        m_WebSocket.send(handle, write(answer), text);
    }

    static Json::Value version() {
        Json::Value args(Json::objectValue);
        // Naming a member creates it, so filling the reference fills args:
        // {"apiVersion":{"MajorNum":4,...}}.
        Json::Value& version = args["apiVersion"];
        version["MajorNum"] = 4;
        version["MinorNum"] = 12;
        version["MicroNum"] = 1;
        version["VersionString"] = "4.12.1";
        return args;
    }

    static Json::Value offer() {
        Json::Value args(Json::objectValue);
        // Creates the list and its first element in one go; the result is an array with one offer.
        Json::Value& offer = args["list"][0];
        offer["component"] = "DuvodarUD";
        offer["interfaces"][0] = lifecycle;
        return args;
    }

    // Handles are weak pointers without an order of their own. Comparing owners works even after a
    // connection has expired, so the close handler still finds its entry.
    std::set<Handle, std::owner_less<Handle>> m_Peers;  // the loop's thread alone
};

Server::Server() : m_Endpoint(std::make_unique<Endpoint>()) {}
// Defined here, where Endpoint is complete, because unique_ptr needs the whole type to delete it.
Server::~Server() = default;
std::string Server::url() const {
    return m_Endpoint->url();
}
std::chrono::nanoseconds Server::cpuTime() const {
    return m_Endpoint->threadTime();
}
void Server::publish(const std::string& text) {
    m_Endpoint->publish(text);
}

class Client::Endpoint : Loop<websocketpp::client<ClientConfig>> {
public:
    Endpoint(const std::string& url, Answered answered) : m_Answered(std::move(answered)) {
        std::promise<void> open;
        m_WebSocket.set_open_handler([&](const Handle& handle) {
            sendAtOnce(handle);
            open.set_value();
        });
        m_WebSocket.set_message_handler(
            [this](const Handle&, const auto& message) { received(read(message->get_payload())); });
        websocketpp::lib::error_code error;
        const auto connection = m_WebSocket.get_connection(url, error);
        m_Connection = connection;
        m_WebSocket.connect(connection);
        run();
        // The open handler refers to the local promise, so the constructor stays here until the
        // connection is open. After that, getVersion can send at once.
        open.get_future().wait();
    }
    ~Endpoint() { end(); }

    void getVersion(void* context) {
        // The atomic increment gives concurrent callers different tokens, starting with 1. When
        // the number overflows it goes on at 0, and the slots stay in sequence because 4096
        // divides the range evenly.
        const Json::UInt token = ++m_LastToken;
        // Stored before the request is sent, or a quick answer could find the slot of an older
        // call. Token 4097 lands in slot 1, like token 1, so that earlier call must have been
        // answered by then.
        m_Contexts[token % m_Contexts.size()] = context;
        Json::Value message(Json::objectValue);
        message["type"] = "request";
        message["component"] = "DuvodarUD";
        message["method"] = std::string(lifecycle) + ".GetVersion";
        message["args"] = Json::Value();
        message["token"] = token;
        m_WebSocket.send(m_Connection, write(message), text);
    }

private:
    void received(const Json::Value& message) {
        const Json::Value& version = message["args"]["apiVersion"];
        // Runs the callable on the loop's thread, so further answers wait until it returns. It may
        // call getVersion again from there.
        m_Answered(m_Contexts[message["token"].asUInt() % m_Contexts.size()],
                   {static_cast<std::uint8_t>(version["MajorNum"].asUInt()),
                    static_cast<std::uint8_t>(version["MinorNum"].asUInt()),
                    static_cast<std::uint8_t>(version["MicroNum"].asUInt()), version["VersionString"].asString()});
    }

    const Answered m_Answered;
    Handle m_Connection;
    std::atomic<Json::UInt> m_LastToken{0};
    std::array<void*, 4096> m_Contexts{};  // by token
};

Client::Client(const std::string& url, Answered answered)
    : m_Endpoint(std::make_unique<Endpoint>(url, std::move(answered))) {}
Client::~Client() = default;
void Client::getVersion(void* context) {
    m_Endpoint->getVersion(context);
}

}  // namespace lean
