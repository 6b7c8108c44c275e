/*
 * Plays the other side of a JSON protocol over a `Link`, both as a server of interfaces and as a
 * client of its peers. Incoming text passes through `received` to `handle`, which checks it
 * against the protocol and passes it on by type; the message is then kept for `waitForMessage`.
 * One mutex guards the shared state, and `m_Changed` wakes the waiting functions when a
 * connection, a message or an offer arrives. The private helpers that look up, publish and send
 * expect the lock to be held, while the public functions take it themselves, so it must be
 * released before one of those is called.
 */
#include "BusinessLogic.h"

#include "Examples.h"
#include "Lifecycle.h"

#include <algorithm>
#include <cassert>
#include <sstream>

namespace sample {
namespace {

// When full, the messages lose their oldest entry, but the complaints keep their first ones and
// drop the new.
constexpr std::size_t KeptMessages = 4096;
constexpr std::size_t KeptComplaints = 4096;

// Peers announce the interfaces that they serve through this one, which has no component.
const std::string Availability = "qo.iface.adaptor.jsonws.Interface";
const std::string GetAvailableInterfaces = Availability + ".GetAvailableInterfaces";
const std::string UpdateInterface = Availability + ".UpdateInterface";

// A message is one line, ended by a line feed.
std::string toText(const Json::Value& message) {
    // An empty indentation makes jsoncpp write everything on one line, which the framing by line
    // feeds relies on.
    Json::StreamWriterBuilder builder;
    builder["indentation"] = "";
    return Json::writeString(builder, message) + "\n";
}

// Parses a peer's message. Returns false unless it is an object whose type, component and names are strings. jsoncpp
// throws if the text is nested too deeply.
bool readMessage(const std::string& text, Json::Value& message) try {
    const std::unique_ptr<Json::CharReader> reader(Json::CharReaderBuilder().newCharReader());
    if (!reader->parse(text.data(), text.data() + text.size(), &message, nullptr) || !message.isObject()) {
        return false;
    }
    // Reading through a const reference matters: on a non-const value, `[]` would add each missing
    // key as a null member. A missing key reads as null here and is accepted.
    const Json::Value& read = message;
    const auto isText = [&](const char* key) { return read[key].isNull() || read[key].isString(); };
    return isText("type") && isText("component") && isText("method") && isText("signal");
} catch (const std::exception&) {
    return false;
}

// Returns null if `object` isn't an object, or has no such member.
const Json::Value& member(const Json::Value& object, const std::string& name) {
    return object.isObject() ? object[name] : Json::Value::nullSingleton();
}

// A method takes precedence over a signal. If both are missing, the name is empty, because jsoncpp
// turns null into an empty string.
std::string nameOf(const Json::Value& message) {
    return message[message["method"].isNull() ? "signal" : "method"].asString();
}

// Returns the protocol violations in a message. Operations and attributes that the protocol lacks aren't checked.
std::vector<std::string> complaintsAbout(const Json::Value& message) {
    const std::string type = message["type"].asString();
    const std::string name = nameOf(message);
    if (type == "signal") {
        const Attribute* attribute = findAttribute(name);
        return attribute ? check(attribute->status, message["args"], name) : std::vector<std::string>();
    }
    const Operation* operation = findOperation(name);
    if (operation && type == "request") {
        return check(operation->args, message["args"], name + ".args");
    }
    if (operation && type == "result") {
        return check(operation->result, message["args"], name + ".result");
    }
    // Only custom errors are compared with the protocol. If the operation declares none, the error
    // is checked against a default `Type`.
    if (operation && type == "error" && message["builtinError"].isNull()) {
        return check(operation->error ? *operation->error : Type(), message["customError"], name + ".error");
    }
    return {};
}

// Returns the record with each "$name" replaced by the value remembered under that name.
Json::Value filledIn(Json::Value record, const Json::Value& remembered) {
    // Only direct members are replaced, not nested ones. With {"id": 7} remembered, {"client":
    // "$id", "state": "on"} becomes {"client": 7, "state": "on"}. A name that isn't remembered
    // gives null.
    for (Json::Value& value : record) {
        if (value.isString() && value.asString().rfind('$', 0) == 0) {
            value = member(remembered, value.asString().substr(1));
        }
    }
    return record;
}

// The token is copied back unchanged, whatever its type, so that the caller can match the answer
// to its request. A request without a token gets an answer without one.
Json::Value answerTo(const Json::Value& request, const char* type) {
    Json::Value answer;
    answer["type"] = type;
    answer["component"] = request["component"];
    answer["method"] = request["method"];
    if (!request["token"].isNull()) {
        answer["token"] = request["token"];
    }
    return answer;
}

Json::Value aboutSignal(const char* type, const std::string& component, const std::string& signal) {
    Json::Value message;
    message["type"] = type;
    message["component"] = component;
    message["signal"] = signal;
    return message;
}

Json::Value signalError(const std::string& component, const std::string& signal, const char* builtinError,
                        const std::string& description) {
    Json::Value message = aboutSignal("error", component, signal);
    message["builtinError"] = builtinError;
    message["description"] = description;
    return message;
}

}  // namespace

// Unlike `readMessage`, this throws if the text isn't valid JSON, as jsoncpp's stream operator
// does.
Json::Value parse(const std::string& text) {
    Json::Value value;
    std::istringstream(text) >> value;
    return value;
}

BusinessLogic::BusinessLogic() {
    // This interface has to be served first: `serve` ends in `setAvailable`, which publishes each
    // change through UpdateInterface and needs to find that attribute.
    serve(Availability, parse(R"({"operations": {"GetAvailableInterfaces": {}},
                                  "attributes": {"UpdateInterface": {"list": []}}})"),
          "");
    serve(Lifecycle, parse(LifecycleBehaviour));
    // A handler is needed because the list changes with each `serve` and `setAvailable`, so a
    // fixed result would go stale. The lock is released before `answer`, which takes it again.
    onRequest(GetAvailableInterfaces, [this](const Message& request) {
        std::unique_lock lock(m_Mutex);
        const Json::Value available = availableInterfaces();
        lock.unlock();
        answer(request, available);
    });
}

BusinessLogic::~BusinessLogic() {
    // The link's events call back into this object, so the link has to end before the members are
    // destroyed.
    stop();
}

bool BusinessLogic::listen(std::uint16_t port) {
    stop();
    // Holding the lock makes the first events wait until m_Link is set.
    const std::lock_guard lock(m_Mutex);
    m_Link = Link::listen(port, events());
    return m_Link != nullptr;
}

std::uint16_t BusinessLogic::port() const {
    const std::lock_guard lock(m_Mutex);
    return m_Link ? m_Link->port() : 0;
}

bool BusinessLogic::connectTo(const std::string& url) {
    stop();
    const std::lock_guard lock(m_Mutex);
    m_Link = Link::connectTo(url, events());
    return m_Link != nullptr;
}

void BusinessLogic::stop() {
    std::unique_lock lock(m_Mutex);
    // Taking the link out under the lock makes other threads find `m_Link` null and send nothing,
    // while the link itself is destroyed without the lock.
    std::unique_ptr<Link> link = std::move(m_Link);
    lock.unlock();
    link.reset();  // its last events need the lock
    lock.lock();
    // A copy is needed, because `closed` erases from `m_Connections` while the loop runs. It also
    // completes the calls that still wait for these peers.
    const std::set<Connection> silent = m_Connections;  // peers that didn't complete the handshake in time
    lock.unlock();
    std::for_each(silent.begin(), silent.end(), [this](Connection connection) { closed(connection); });
}

// Builds the behaviour in two layers. An interface that the protocol knows first gets an example
// result for each operation, blank values for the arguments to remember and blank attributes;
// `behaviour` then overrides or adds single entries. An unknown interface has only what
// `behaviour` names.
void BusinessLogic::serve(const std::string& interface, const Json::Value& behaviour, const std::string& component) {
    Served served;
    if (const Interface* known = findInterface(interface); known && !known->isServedByApplication) {
        Examples examples;
        for (const Operation& operation : known->operations) {
            served.operations[operation.name]["result"] = examples.one(operation.result);
            for (const Member& argument : operation.args.members) {
                served.remembered[argument.name] = blank(*argument.type);
            }
        }
        for (const Attribute& attribute : known->attributes) {
            served.attributes[attribute.name].initial = blank(attribute.status);
        }
    }
    const Json::Value& operations = member(behaviour, "operations");
    for (auto operation = operations.begin(); operation != operations.end(); ++operation) {
        Json::Value& own = served.operations[operation.name()];
        // An operation that is listed without a result keeps the example from the first layer. For
        // {"Start": {"signals": {}}}, only the signals of Start change.
        own["result"] = operation->get("result", own["result"]);
        own["signals"] = (*operation)["signals"];
    }
    const Json::Value& attributes = member(behaviour, "attributes");
    for (auto attribute = attributes.begin(); attribute != attributes.end(); ++attribute) {
        served.attributes[attribute.name()].initial = *attribute;
    }
    std::unique_lock lock(m_Mutex);
    // Replaces an earlier entry under the same key completely, including its registered peers and
    // remembered arguments. The lock has to be released before `setAvailable` takes it.
    m_Served[{component, interface}] = std::move(served);
    lock.unlock();
    setAvailable(interface, true, component);
}

void BusinessLogic::serveAll() {
    for (const Interface& interface : protocol()) {
        // The constructor has already served the lifecycle with its own behaviour, which a call
        // without one would replace.
        if (!interface.isServedByApplication && interface.name != Lifecycle) {
            serve(interface.name);
        }
    }
}

void BusinessLogic::setAvailable(const std::string& interface, bool available, const std::string& component) {
    Json::Value update;
    update["component"] = component;
    // Builds the form that `handleOffers` reads on the other side: {"list": [{"component": "",
    // "interfaces": [["a.B", true]]}]}. jsoncpp turns the null values into arrays at the first
    // index.
    update["interfaces"][0][0] = interface;
    update["interfaces"][0][1] = available;
    Json::Value status;
    status["list"].append(update);

    const std::lock_guard lock(m_Mutex);
    // An interface that isn't served is ignored, and no peer hears of it. The update itself is
    // published under the empty component, where UpdateInterface is served.
    if (Served* served = findServed(component, interface)) {
        served->available = available;
        publish("", UpdateInterface, status);
    }
}

// The key is the method's name without a component, so one handler serves that method in all
// components. A second handler for the same method replaces the first.
void BusinessLogic::onRequest(const std::string& method, Handler handler) {
    const std::lock_guard lock(m_Mutex);
    m_Handlers[method] = std::move(handler);
}

// Answers from the behaviour given to `serve`: it remembers the request's arguments, fills them
// into the result and signals, and sends both. If SetSpeed has the result {"speed": "$value"} and
// `value` is a known argument, a request with {"value": 5} is answered with {"speed": 5}.
void BusinessLogic::answer(const Message& request) {
    const std::string component = request.json["component"].asString();
    const std::string method = request.json["method"].asString();
    const std::string interface = interfaceOf(method);

    std::unique_lock lock(m_Mutex);
    Served* served = findServed(component, interface);
    if (!served) {
        return;
    }
    const Json::Value& args = request.json["args"];
    for (auto argument = args.begin(); argument != args.end(); ++argument) {
        // Only names that are already there are updated, which are the arguments declared by the
        // protocol. Others in the request are ignored, and arguments that it omits keep their last
        // value.
        if (served->remembered.isMember(argument.name())) {
            served->remembered[argument.name()] = *argument;
        }
    }
    const Json::Value& operation = member(served->operations, memberOf(method));
    const Json::Value result = filledIn(member(operation, "result"), served->remembered);
    Json::Value signals = member(operation, "signals");
    for (Json::Value& status : signals) {
        status = filledIn(status, served->remembered);
    }
    // `operation` refers into the served entry, so everything needed from it has been copied by
    // now. The calls below take the lock themselves.
    lock.unlock();

    // The result goes out before the signals, so the caller learns that its request succeeded
    // before it sees the effects.
    answer(request, result);
    for (auto signal = signals.begin(); signal != signals.end(); ++signal) {
        emitSignal(interface + "." + signal.name(), *signal, component);
    }
}

// A null result leaves out "args" altogether instead of sending null.
void BusinessLogic::answer(const Message& request, const Json::Value& result) {
    Json::Value answer = answerTo(request.json, "result");
    if (!result.isNull()) {
        answer["args"] = result;
    }
    const std::lock_guard lock(m_Mutex);
    send(request.connection, answer);
}

// Sends an error that the interface itself defines. `fail` sends one of the protocol's built-in
// errors instead, and the peer tells them apart by the presence of "builtinError".
void BusinessLogic::refuse(const Message& request, const Json::Value& customError) {
    Json::Value answer = answerTo(request.json, "error");
    if (!customError.isNull()) {
        answer["customError"] = customError;
    }
    const std::lock_guard lock(m_Mutex);
    send(request.connection, answer);
}

void BusinessLogic::fail(const Message& request, const std::string& builtinError, const std::string& description) {
    Json::Value answer = answerTo(request.json, "error");
    answer["builtinError"] = builtinError;
    if (!description.empty()) {
        answer["description"] = description;
    }
    const std::lock_guard lock(m_Mutex);
    send(request.connection, answer);
}

void BusinessLogic::emitSignal(const std::string& signal, const Json::Value& status, const std::string& component) {
    const std::lock_guard lock(m_Mutex);
    publish(component, signal, status);
}

// Attributes that the protocol doesn't know are skipped, as there is no type to make an example
// from. `publish` changes values but not the maps, so the loops stay valid.
void BusinessLogic::emitExamples() {
    Examples examples;
    const std::lock_guard lock(m_Mutex);
    for (const auto& [key, served] : m_Served) {
        for (const auto& [name, state] : served.attributes) {
            const std::string signal = key.second + '.' + name;
            if (const Attribute* attribute = findAttribute(signal)) {
                publish(key.first, signal, examples.one(attribute->status));
            }
        }
    }
}

void BusinessLogic::cancelSignal(const std::string& signal, const std::string& component) {
    const std::lock_guard lock(m_Mutex);
    if (Signal* attribute = findSignal(component, signal)) {
        for (Connection connection : attribute->registered) {
            send(connection,
                 signalError(component, signal, "RegistrationCancelled", "subscription cancelled from server"));
        }
        attribute->registered.clear();
        // Forgetting the value makes a later registration with "forceSend" get the initial value
        // again, marked as invalid.
        attribute->value.reset();
    }
}

// Returns the highest connection number among the peers that offer the interface, or 0 if none
// does in time. `[]` creates the entry if needed, and `closed` only empties it, so the reference
// can be held during the wait.
Connection BusinessLogic::waitForInterface(const std::string& interface, Time patience, const std::string& component) {
    std::unique_lock lock(m_Mutex);
    const std::set<Connection>& offering = m_Offered[{component, interface}];
    m_Changed.wait_for(lock, patience, [&] { return !offering.empty(); });
    return offering.empty() ? 0 : *offering.rbegin();
}

std::future<Answer> BusinessLogic::call(Connection to, const std::string& method, const Json::Value& args,
                                        const std::string& component) {
    std::promise<Answer> answer;
    std::future<Answer> future = answer.get_future();
    const std::lock_guard lock(m_Mutex);
    if (m_Connections.count(to) == 0) {
        // The future is ready at once with a default `Answer`, so a caller that waits on it
        // doesn't hang.
        answer.set_value({});
        return future;
    }
    Json::Value request;
    request["type"] = "request";
    request["component"] = component;
    request["method"] = method;
    request["args"] = args;
    request["token"] = ++m_LastToken;
    // The call is recorded under the same lock as the sending, so `handleAnswer` can't look for it
    // too early.
    m_Calls[m_LastToken] = {to, {component, method}, std::move(answer)};
    send(to, request);
    return future;
}

// Keeps no record of the registration. If the peer objects, its error arrives as an ordinary
// message that `waitForMessage` can find.
void BusinessLogic::registerSignal(Connection at, const std::string& signal, bool forceSend,
                                   const std::string& component) {
    Json::Value message = aboutSignal("register", component, signal);
    if (forceSend) {
        message["forceSend"] = true;
    }
    const std::lock_guard lock(m_Mutex);
    send(at, message);
}

void BusinessLogic::unregisterSignal(Connection at, const std::string& signal, const std::string& component) {
    const std::lock_guard lock(m_Mutex);
    send(at, aboutSignal("unregister", component, signal));
}

Connection BusinessLogic::waitForConnection(Time patience) {
    std::unique_lock lock(m_Mutex);
    std::set<Connection>::const_iterator next;
    // Finds the lowest number above the last one returned, so no connection is returned twice.
    // After 3, with 3, 5 and 6 open, the next is 5. One that closes before it is awaited is
    // skipped.
    const auto isThere = [&] { return (next = m_Connections.upper_bound(m_LastAwaited)) != m_Connections.end(); };
    if (!m_Changed.wait_for(lock, patience, isThere)) {
        return 0;
    }
    m_LastAwaited = *next;
    return m_LastAwaited;
}

// Returns true at once for a number that isn't connected, including one that never was.
bool BusinessLogic::waitForClose(Connection connection, Time patience) {
    std::unique_lock lock(m_Mutex);
    return m_Changed.wait_for(lock, patience, [&] { return m_Connections.count(connection) == 0; });
}

std::optional<Message> BusinessLogic::waitForMessage(const std::string& type, const std::string& name, Time patience) {
    std::unique_lock lock(m_Mutex);
    std::deque<Message>::iterator found;
    const auto isThere = [&] {
        // Searches from the oldest message, so equal ones are returned in the order of arrival.
        // Messages that came before the call count too.
        found = std::find_if(m_Messages.begin(), m_Messages.end(), [&](const Message& message) {
            return member(message.json, "type") == type && nameOf(message.json) == name;
        });
        return found != m_Messages.end();
    };
    if (!m_Changed.wait_for(lock, patience, isThere)) {
        return std::nullopt;
    }
    // The match is removed, so the next call finds a later message. The iterator is still valid,
    // because the lock has been held since the predicate set it.
    Message message = std::move(*found);
    m_Messages.erase(found);
    return message;
}

std::vector<std::string> BusinessLogic::takeComplaints() {
    const std::lock_guard lock(m_Mutex);
    return std::exchange(m_Complaints, {});
}

// Sends the text exactly as given, so the caller has to add the line feed. This also lets it send
// text that isn't a valid message.
void BusinessLogic::sendText(Connection to, const std::string& text) {
    const std::lock_guard lock(m_Mutex);
    if (m_Link) {
        m_Link->send(to, text);
    }
}

void BusinessLogic::disconnect(Connection connection) {
    const std::lock_guard lock(m_Mutex);
    if (m_Link) {
        m_Link->close(connection);
    }
}

void BusinessLogic::drop(Connection connection) {
    const std::lock_guard lock(m_Mutex);
    if (m_Link) {
        m_Link->drop(connection);
    }
}

Link::Events BusinessLogic::events() {
    return {[this](Connection connection) { opened(connection); },
            [this](Connection connection, std::string text) { received(connection, std::move(text)); },
            [this](Connection connection) { closed(connection); }};
}

void BusinessLogic::opened(Connection connection) {
    std::unique_lock lock(m_Mutex);
    m_Connections.insert(connection);
    lock.unlock();
    m_Changed.notify_all();
    // The lock is released by now because `call` takes it. Dropping the returned future doesn't
    // block, since it comes from a promise.
    call(connection, GetAvailableInterfaces, {}, "");  // `handleOffers` sees the answer
    registerSignal(connection, UpdateInterface, false, "");
}

// Removes every trace of the connection, so that nothing is published to it and `waitForInterface`
// doesn't return it.
void BusinessLogic::closed(Connection connection) {
    const std::lock_guard lock(m_Mutex);
    m_Connections.erase(connection);
    for (auto& [key, connections] : m_Offered) {
        connections.erase(connection);
    }
    for (auto& [key, served] : m_Served) {
        for (auto& [name, attribute] : served.attributes) {
            attribute.registered.erase(connection);
        }
    }
    for (auto call = m_Calls.begin(); call != m_Calls.end();) {
        if (call->second.connection == connection) {
            // A default `Answer` releases whoever waits for this call, which the peer can no
            // longer answer.
            call->second.answer.set_value({});
            call = m_Calls.erase(call);
        } else {
            ++call;
        }
    }
    m_Changed.notify_all();
}

void BusinessLogic::received(Connection connection, std::string text) {
    Message message{connection, std::move(text), {}};
    if (!readMessage(message.text, message.json)) {
        sendText(connection, toText(parse(R"({"type": "error", "builtinError": "MalformedMessage"})")));
        return;
    }
    // Handled before it is stored, so a caller that gets this message from `waitForMessage` finds
    // its effects in place. The notification below also serves `waitForInterface`, as `handle` may
    // have changed the offers.
    handle(message);
    const std::lock_guard lock(m_Mutex);
    m_Messages.push_back(std::move(message));
    if (m_Messages.size() > KeptMessages) {
        m_Messages.pop_front();
    }
    m_Changed.notify_all();
}

void BusinessLogic::handle(const Message& message) {
    const std::string type = message.json["type"].asString();
    const std::string name = nameOf(message.json);
    const std::vector<std::string> complaints = complaintsAbout(message.json);
    if (!complaints.empty()) {
        const std::lock_guard lock(m_Mutex);
        m_Complaints.insert(m_Complaints.end(), complaints.begin(), complaints.end());
        // Keeps the earliest complaints: with 4095 stored and 3 new ones, the list grows to 4098
        // and is cut to 4096, so 2 of the new ones are lost.
        m_Complaints.resize(std::min(m_Complaints.size(), KeptComplaints));
    }
    if (type == "request") {
        handleRequest(message, complaints);
    } else if (type == "register" || type == "unregister") {
        handleRegistration(message);
    } else if (type == "result" || type == "error") {
        handleAnswer(message);
    } else if (type != "signal") {
        Json::Value error;
        error["type"] = "error";
        error["builtinError"] = "UnsupportedMessageType";
        error["description"] = "unsupported message type: '" + type + "'";
        sendText(message.connection, toText(error));
    }
    // Applies to the answer that `opened` asked for as well as to later updates. The message has
    // already passed through the branches above, so the call itself is completed too.
    if ((type == "result" && name == GetAvailableInterfaces) || (type == "signal" && name == UpdateInterface)) {
        handleOffers(message);
    }
}

// Looks everything up under the lock, then decides without it, because the handlers and the
// answering functions lock for themselves. The checks run from the general to the specific, so the
// first one that fails determines the error.
void BusinessLogic::handleRequest(const Message& request, const std::vector<std::string>& complaints) {
    const std::string component = request.json["component"].asString();
    const std::string method = request.json["method"].asString();

    std::unique_lock lock(m_Mutex);
    const Served* served = findServed(component, interfaceOf(method));
    const bool isAvailable = served && served->available;
    const auto found = m_Handlers.find(method);
    // A copy, so that the handler stays intact if `onRequest` replaces it while it runs.
    const Handler handler = found == m_Handlers.end() ? nullptr : found->second;
    // A handler makes a method known even if the behaviour doesn't list it, but its interface must
    // still be served.
    const bool isKnown = handler || (served && served->operations.isMember(memberOf(method)));
    lock.unlock();

    if (method.find('.') == std::string::npos) {
        fail(request, "InvalidMethod", "malformed method name: '" + method + "'");
    } else if (!served) {
        fail(request, "InvalidMethod", "method '" + method + "' not found in component '" + component + "'");
    } else if (!isAvailable) {
        fail(request, "NotProcessed", "server not connected");
    } else if (!isKnown) {
        fail(request, "InvalidMethod", "method not available");
    } else if (!complaints.empty()) {
        // A request that can't be read is answered twice.
        fail(request, "InvalidArguments", complaints.front());
        fail(request, "NotProcessed", "failed to pass message to server");
    } else if (handler) {
        handler(request);
    } else {
        answer(request);
    }
}

// Only problems and "forceSend" cause a reply; a plain registration or its removal succeeds
// silently. The local `fail` hides the member function, which would take the lock that is already
// held here.
void BusinessLogic::handleRegistration(const Message& message) {
    const std::string component = message.json["component"].asString();
    const std::string signal = message.json["signal"].asString();
    const Connection connection = message.connection;

    const std::lock_guard lock(m_Mutex);
    const auto fail = [&](const char* builtinError, const std::string& description) {
        send(connection, signalError(component, signal, builtinError, description));
    };
    const Served* served = findServed(component, interfaceOf(signal));
    Signal* attribute = findSignal(component, signal);
    if (signal.find('.') == std::string::npos) {
        fail("InvalidSignal", "malformed method name");
    } else if (!served) {
        fail("InvalidSignal", "signal not found: '" + component + "." + signal + "'");
    } else if (!served->available) {
        fail("NotProcessed", "server not connected");
    } else if (!attribute) {
        fail("InvalidSignal", "signal not available");
    } else if (message.json["type"] == "unregister") {
        if (attribute->registered.erase(connection) == 0) {
            fail("NotRegistered", "signal '" + memberOf(signal) + "' is not registered");
        }
    } else if (!attribute->registered.insert(connection).second) {
        fail("AlreadyRegistered", "signal '" + memberOf(signal) + "' is already registered");
    } else if (message.json["forceSend"] == true) {
        Json::Value status = aboutSignal("signal", component, signal);
        // Without a published value, the peer gets the initial one with "invalid" set, so that it
        // can tell a placeholder from a real state.
        status["args"] = attribute->value.value_or(attribute->initial);
        if (!attribute->value) {
            status["invalid"] = true;
        }
        send(connection, status);
    }
}

// An answer is accepted only if its token, connection, component and method all match the call.
void BusinessLogic::handleAnswer(const Message& message) {
    const Json::Value& json = message.json;
    const Json::Value& token = json["token"];
    const std::lock_guard lock(m_Mutex);
    // A token that is missing or isn't an unsigned number is looked up as 0.
    const auto call = m_Calls.find(token.isUInt() ? token.asUInt() : 0);
    if (call == m_Calls.end() || call->second.connection != message.connection ||
        call->second.address != Key{json["component"].asString(), json["method"].asString()}) {
        return;
    }
    Answer answer;
    if (json["type"] == "result") {
        answer = {Answer::Result, json["args"]};
    } else if (json["builtinError"].isNull()) {
        answer = {Answer::CustomError, json["customError"]};
    } else {
        answer = {Answer::BuiltinError, json["builtinError"]};
    }
    call->second.answer.set_value(std::move(answer));
    // Each promise can be set only once, so the call is removed and a second answer with the same
    // token is ignored.
    m_Calls.erase(call);
}

// The answer to GetAvailableInterfaces lists names. UpdateInterface lists pairs of a name and its availability.
void BusinessLogic::handleOffers(const Message& message) {
    const std::lock_guard lock(m_Mutex);
    for (const Json::Value& offer : member(message.json["args"], "list")) {
        const Json::Value& component = member(offer, "component");
        for (const Json::Value& entry : member(offer, "interfaces")) {
            const bool isPair = entry.isArray() && entry.size() == 2;
            const Json::Value& interface = isPair ? entry[0] : entry;
            if (!component.isString() || !interface.isString()) {
                continue;
            }
            std::set<Connection>& offering = m_Offered[{component.asString(), interface.asString()}];
            // A pair such as ["a.B", false] withdraws an offer. A plain name "a.B" or the pair
            // ["a.B", true] adds one, and adding it twice has no effect, as the connections form a
            // set.
            if (isPair && entry[1] == false) {
                offering.erase(message.connection);
            } else {
                offering.insert(message.connection);
            }
        }
    }
}

// The pointer refers into `m_Served`, so use it only while the lock is held: `serve` may replace
// the entry at any other time.
BusinessLogic::Served* BusinessLogic::findServed(const std::string& component, const std::string& name) {
    const auto found = m_Served.find({component, name});
    return found == m_Served.end() ? nullptr : &found->second;
}

BusinessLogic::Signal* BusinessLogic::findSignal(const std::string& component, const std::string& signal) {
    Served* served = findServed(component, interfaceOf(signal));
    if (!served) {
        return nullptr;
    }
    const auto found = served->attributes.find(memberOf(signal));
    return found == served->attributes.end() ? nullptr : &found->second;
}

Json::Value BusinessLogic::availableInterfaces() const {
    std::map<std::string, Json::Value> components;
    for (const auto& [key, served] : m_Served) {
        if (served.available) {
            components[key.first].append(key.second);
        }
    }
    Json::Value available;
    // Makes the list an empty array rather than null when nothing is available.
    available["list"] = Json::arrayValue;
    for (const auto& [component, interfaces] : components) {
        Json::Value entry;
        entry["component"] = component;
        entry["interfaces"] = interfaces;
        available["list"].append(entry);
    }
    return available;
}

// Stores the status even if no peer is registered, so that a later registration with "forceSend"
// gets it. A null status counts as published too: it is sent without "args", and isn't marked as
// invalid later.
void BusinessLogic::publish(const std::string& component, const std::string& signal, const Json::Value& status) {
    Signal* attribute = findSignal(component, signal);
    assert(attribute && "an attribute of an interface that is served");
    if (!attribute) {
        return;
    }
    attribute->value = status;
    Json::Value message = aboutSignal("signal", component, signal);
    if (!status.isNull()) {
        message["args"] = status;
    }
    for (Connection connection : attribute->registered) {
        send(connection, message);
    }
}

void BusinessLogic::send(Connection to, const Json::Value& message) {
    // Without a link, which is the case before `listen` or `connectTo` and after `stop`, messages
    // are dropped silently.
    if (m_Link) {
        m_Link->send(to, toText(message));
    }
}

}  // namespace sample
