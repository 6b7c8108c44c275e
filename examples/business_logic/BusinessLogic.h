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

/// The default component name, and the interface that is always served.
inline const std::string Component = "DuvodarUD";
inline const std::string Lifecycle = "com.corvane.navigation.Lifecycle";

/// Parses a JSON literal of this program. Throws if it is invalid.
Json::Value parse(const std::string& text);

/// A message received from a peer, both as raw text and parsed.
struct Message {
    Connection connection = 0;
    std::string text;
    Json::Value json;
};

/// The outcome of a call to a peer. `value` is the result record, the interface's own error value, or the name of the
/// built-in error.
struct Answer {
    enum Kind { Result, CustomError, BuiltinError, ConnectionLost };
    Kind kind = ConnectionLost;
    Json::Value value;
};

/// A small navigation business logic for tests and for the demonstration. It implements the protocol independently, and
/// shares no code with the library. By default it announces its interfaces to its peers, answers every Lifecycle
/// request, asks its peers for their interfaces, and validates their messages against Protocol.h. You add the rest:
///
///     BusinessLogic peer;
///     peer.onRequest(Lifecycle + ".Stop", [&](const Message& request) { peer.refuse(request); });
///     peer.listen();                                         // peer.port() returns the port
///     ... start the application ...
///     peer.waitForMessage("register", Lifecycle + ".DBVersion").value();
///     peer.emitSignal(Lifecycle + ".DBVersion", parse(R"({"DBVersion": "2024.1"})"));
///
/// A handler, or any other code that has the request, answers it with the functions below. It may do so late, twice,
/// never, or with a different token. Methods and signals have their wire names, "<interface>.<member>". The functions
/// that start with "wait" block until the event happens, and return an empty result on timeout.
///
/// All functions are thread-safe. Handlers run on the event loop's thread, and must not call `listen`, `connectTo`,
/// `stop` or a function that waits. Whatever a handler uses must stay alive until `stop` has returned.
class BusinessLogic {
public:
    using Handler = std::function<void(const Message& request)>;
    using Time = std::chrono::milliseconds;
    static constexpr Time Patience{20000};

    BusinessLogic();
    ~BusinessLogic();

    // ---- Connecting. Each of these closes the previous connections, but keeps handlers, values and other state.

    /// Listens for applications. Port 0 picks a free port. Returns false if the port can't be opened.
    bool listen(std::uint16_t port = 0);
    std::uint16_t port() const;

    /// Connects to an application that listens at "ws://host:port", and keeps retrying while there is no connection.
    /// Returns false if the URL doesn't have that form.
    bool connectTo(const std::string& url);

    /// Closes all connections with the closing handshake, and stops listening or connecting.
    void stop();

    // ---- Serving

    /// Starts serving an interface. If the protocol files assign it to the business logic, it gets all its operations
    /// and attributes: invalid arguments are rejected, and results are example values. `behaviour` adds to that. For
    /// any other interface, `behaviour` is the whole definition:
    ///
    ///     {"operations": {"SetMode": {"result": {"ok": true}, "signals": {"Mode": {"mode": "$mode"}}}},
    ///      "attributes": {"Mode": {"mode": "OFF"}}}
    ///
    /// An operation lists its result and the attributes that it changes. "$mode" is replaced by the most recent
    /// argument of that name in any of the protocol's operations, or by a blank value if there was none yet. An
    /// attribute lists the value that a peer gets if it asks before any value was emitted.
    void serve(const std::string& interface, const Json::Value& behaviour = {},
               const std::string& component = Component);

    /// Serves all interfaces that the protocol files assign to the business logic, in addition to Lifecycle.
    void serveAll();

    /// Withdraws an interface or offers it again, and notifies every peer that has registered for such changes.
    void setAvailable(const std::string& interface, bool available, const std::string& component = Component);

    /// Passes all further requests for `method` to `handler`, which is responsible for answering them.
    void onRequest(const std::string& method, Handler handler);

    void answer(const Message& request);  // with the result configured by `serve`
    void answer(const Message& request, const Json::Value& result);
    void refuse(const Message& request, const Json::Value& customError = {});
    void fail(const Message& request, const std::string& builtinError, const std::string& description = {});

    /// Sets an attribute's value, and sends it to all registered peers.
    void emitSignal(const std::string& signal, const Json::Value& status, const std::string& component = Component);

    /// Emits an example value for every served attribute that the protocol files define.
    void emitExamples();

    /// Ends all registrations for an attribute, and notifies the peers that had registered.
    void cancelSignal(const std::string& signal, const std::string& component = Component);

    // ---- Calling the application's interfaces. Signals arrive as messages; see `waitForMessage`.

    /// Returns the connection of a peer that offers the interface, or 0 on timeout.
    Connection waitForInterface(const std::string& interface, Time patience = Patience,
                                const std::string& component = Component);
    std::future<Answer> call(Connection to, const std::string& method, const Json::Value& args = {},
                             const std::string& component = Component);
    void registerSignal(Connection at, const std::string& signal, bool forceSend = false,
                        const std::string& component = Component);
    void unregisterSignal(Connection at, const std::string& signal, const std::string& component = Component);

    // ---- Observing

    /// Returns the next connection that no earlier call returned, even if it opened before this call, or 0 on timeout.
    Connection waitForConnection(Time patience = Patience);
    bool waitForClose(Connection connection, Time patience = Patience);

    /// Returns the oldest message that no earlier call returned and that has this type ("request", "result",
    /// "register"...) and name (its "method" or "signal", or empty if it has neither). By then, a request without a
    /// handler has been answered, and a registration is in effect. The last 4096 messages are kept.
    std::optional<Message> waitForMessage(const std::string& type, const std::string& name, Time patience = Patience);

    /// Returns the protocol violations found in arguments, results, refusals and signals since the last call, one line
    /// for each and at most 4096. Only requests are rejected for a violation. A message is checked before it is passed
    /// to a handler or to `waitForMessage`.
    std::vector<std::string> takeComplaints();

    // ---- Misbehaving

    void sendText(Connection to, const std::string& text);
    void disconnect(Connection connection);  // sends pending messages, then the closing handshake
    void drop(Connection connection);        // without a handshake, as if this process had died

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

    // These require m_Mutex to be held.
    Served* findServed(const std::string& component, const std::string& name);
    Signal* findSignal(const std::string& component, const std::string& signal);
    Json::Value availableInterfaces() const;
    void publish(const std::string& component, const std::string& signal, const Json::Value& status);
    void send(Connection to, const Json::Value& message);

    mutable std::mutex m_Mutex;         // guards all members below; never held while a handler runs
    std::condition_variable m_Changed;  // a message was handled, or a connection opened or closed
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
