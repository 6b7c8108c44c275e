#pragma once

#include "Link.h"
#include "Protocol.h"

#include <json/json.h>

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <future>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace sample {

/// What the navigation business logic serves, and the component it serves it under.
inline const std::string Component = "DuvodarUD";
inline const std::string Lifecycle = "com.corvane.navigation.Lifecycle";

/// Parses JSON that stands in the program itself. A mistake in it throws.
Json::Value parse(const std::string& text);

/// A message as it came from a peer: the bytes, and what they mean.
struct Message {
    Connection connection = 0;
    std::string text;
    Json::Value json;
};

/// How a call to a peer ended, and what came with it: the result record, the interface's own error value, or the name
/// of the built-in error.
struct Answer {
    enum Kind { Result, CustomError, BuiltinError, ConnectionLost };
    Kind kind = ConnectionLost;
    Json::Value value;
};

/// A small navigation business logic for tests and for the demonstration. It speaks the protocol by hand and shares no
/// code with the library. By itself it tells its peers what it serves, answers every request of Lifecycle, asks its
/// peers what they serve, and checks what they send against Protocol.h; everything else is up to its user:
///
///     BusinessLogic peer;
///     peer.onRequest(Lifecycle + ".Stop", [&](const Message& request) { peer.refuse(request); });
///     peer.listen();                                         // peer.port() tells where
///     ... start the application ...
///     peer.waitForMessage("register", Lifecycle + ".DBVersion").value();
///     peer.emitSignal(Lifecycle + ".DBVersion", parse(R"({"DBVersion": "2024.1"})"));
///
/// Requests are answered with the functions below, by a handler or by anybody who has the request, whenever he likes:
/// late, twice, never, or to a request with another token. Names of methods and signals are those of the wire: the
/// interface, a full stop and the member. What starts with "wait" blocks until it happened, and gives nothing when it
/// didn't within the time.
///
/// All may be called from any thread. Handlers run on the event loop's thread, where `listen`, `connectTo`, `stop` and
/// what waits must not be called; what they use has to live until `stop` has returned.
class BusinessLogic {
public:
    using Handler = std::function<void(const Message& request)>;
    using Time = std::chrono::milliseconds;
    static constexpr Time Patience{20000};

    BusinessLogic();
    ~BusinessLogic();

    // ---- Being there. Each ends what was before; handlers, values and the rest stay.

    /// Waits for applications. Port 0 takes any free one. False when the port can't be had.
    bool listen(std::uint16_t port = 0);
    std::uint16_t port() const;

    /// Connects to an application that listens at "ws://host:port", again and again while there is no connection. False
    /// when that is no such URL.
    bool connectTo(const std::string& url);

    /// Goes away, with the closing handshake.
    void stop();

    // ---- Serving

    /// Serves an interface from now on. One that the protocol gives to the business logic has all its operations and
    /// attributes: wrong arguments are rejected, and results are examples. `behaviour` adds to that, and is all there
    /// is of any other interface:
    ///
    ///     {"operations": {"SetMode": {"result": {"ok": true}, "signals": {"Mode": {"mode": "$mode"}}}},
    ///      "attributes": {"Mode": {"mode": "OFF"}}}
    ///
    /// An operation says what it answers and which attributes change with it. "$mode" stands for the last argument of
    /// that name in the protocol's operations, and is blank before the first. An attribute says what a peer gets that
    /// asks for its value before there is one.
    void serve(const std::string& interface, const Json::Value& behaviour = {},
               const std::string& component = Component);

    /// Serves, beside Lifecycle, all other interfaces that the protocol gives to the business logic.
    void serveAll();

    /// Lets an interface vanish or reappear, and tells every peer that wants to know.
    void setAvailable(const std::string& interface, bool available, const std::string& component = Component);

    /// `handler` takes the requests of `method` from now on, and has to answer them.
    void onRequest(const std::string& method, Handler handler);

    void answer(const Message& request);  // as `serve` was told
    void answer(const Message& request, const Json::Value& result);
    void refuse(const Message& request, const Json::Value& customError = {});
    void fail(const Message& request, const std::string& builtinError, const std::string& description = {});

    /// Gives an attribute a new value, and sends it to all who registered.
    void emitSignal(const std::string& signal, const Json::Value& status, const std::string& component = Component);

    /// Does so for every attribute of the protocol that is served, with an example as its value.
    void emitExamples();

    /// Ends the registrations of an attribute, and tells those who had registered.
    void cancelSignal(const std::string& signal, const std::string& component = Component);

    // ---- Calling what the application serves. Signals arrive as messages, see `waitForMessage`.

    /// The connection whose peer offers the interface now, or 0.
    Connection waitForInterface(const std::string& interface, Time patience = Patience,
                                const std::string& component = Component);
    std::future<Answer> call(Connection to, const std::string& method, const Json::Value& args = {},
                             const std::string& component = Component);
    void registerSignal(Connection at, const std::string& signal, bool forceSend = false,
                        const std::string& component = Component);
    void unregisterSignal(Connection at, const std::string& signal, const std::string& component = Component);

    // ---- Watching

    /// The next connection since the one that the last call gave, also when it has opened before; 0 when there is none.
    Connection waitForConnection(Time patience = Patience);
    bool waitForClose(Connection connection, Time patience = Patience);

    /// The oldest message of this type ("request", "result", "register"...) and name (its "method" or "signal", empty
    /// when it has neither) that no call gave yet. A request that has no handler has been answered by then, a
    /// registration counts. The last 4096 messages are kept.
    std::optional<Message> waitForMessage(const std::string& type, const std::string& name, Time patience = Patience);

    /// What was against the protocol in the arguments, results, refusals and signals since the last call, one line for
    /// each place; at most 4096. Only requests are rejected for it. A message is checked before anybody gets it.
    std::vector<std::string> takeComplaints();

    // ---- Misbehaving

    void sendText(Connection to, const std::string& text);
    void disconnect(Connection connection);  // after what was sent before, with the closing handshake
    void drop(Connection connection);        // without a word, as when this process dies

private:
    using Key = std::pair<std::string, std::string>;  // component, interface

    struct Signal {
        Json::Value initial;
        std::optional<Json::Value> value;
        std::set<Connection> registered;
    };
    struct Served {
        bool available = true;
        Json::Value operations;
        Json::Value remembered;  // arguments by name
        std::map<std::string, Signal> attributes;
    };
    struct Call {
        Connection connection;
        Key address;  // component, method
        std::promise<Answer> answer;
    };

    Link::Events events();
    void opened(Connection connection);
    void received(Connection connection, std::string text);
    void closed(Connection connection);

    void handle(const Message& message);
    void handleRequest(const Message& request, const std::vector<std::string>& complaints);
    void handleRegistration(const Message& message);
    void handleAnswer(const Message& message);
    void handleOffers(const Message& message);

    /// These expect m_Mutex to be held.
    Served* findServed(const std::string& component, const std::string& name);
    Signal* findSignal(const std::string& component, const std::string& signal);
    Json::Value availableInterfaces() const;
    void publish(const std::string& component, const std::string& signal, const Json::Value& status);
    void send(Connection to, const Json::Value& message);

    mutable std::mutex m_Mutex;         // guards all that follows; no handler runs under it
    std::condition_variable m_Changed;  // a message was handled, a connection opened or closed
    std::map<Key, Served> m_Served;
    std::map<std::string, Handler> m_Handlers;
    std::set<Connection> m_Connections;
    Connection m_LastAwaited = 0;
    std::map<Key, std::set<Connection>> m_Offered;
    std::map<Json::UInt, Call> m_Calls;  // by token
    Json::UInt m_LastToken = 0;
    std::deque<Message> m_Messages;
    std::vector<std::string> m_Complaints;
    std::unique_ptr<Link> m_Link;
};

}  // namespace sample
