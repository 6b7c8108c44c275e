/*
 * Exchanges JSON messages with peers over websocket endpoints. The endpoints report connections
 * and texts here; textReceived parses a text, picks the function for its type, and that one passes
 * it to a provider, to the handler of a pending call or to the handler of a subscription. Pending
 * calls are kept for each connection by token, subscriptions by address, and closing the
 * connection ends what is left of both. One mutex guards this state. It is released before
 * messages are pushed or handlers are called, because handlers may call the task again.
 */
#include "ExternalServiceHandler.h"
#include "InterfaceStatusProvider.h"

#include <qo/base/log/LogContextStream.h>
#include <qo/base/memory/Insist.h>
#include <qo/iface/adaptor/jsonws/Facade.h>
#include <qo/iface/adaptor/jsonws/JsonDocument.h>
#include <qo/iface/adaptor/jsonws/JsonWsCommunicationTask.h>

#include <algorithm>
#include <iterator>
#include <new>
#include <string_view>

namespace qo::iface::adaptor::jsonws {

namespace {

/// "ws" or "wss", "://", a host and ":" with a port.
bool isWebsocketUrl(std::string_view url) {
    const auto host = url.rfind("ws://", 0) == 0 ? 5 : url.rfind("wss://", 0) == 0 ? 6 : url.size();
    const auto colon = url.rfind(':');
    return colon != std::string_view::npos && colon > host && colon + 1 < url.size() &&
           url.find_first_not_of("0123456789", colon + 1) == std::string_view::npos;
}

}  // namespace

/// One message, with what all kinds of messages have in common.
struct JsonWsCommunicationTask::Incoming {
    ConnectionId connection;
    const std::string& text;
    JsonView message;
    JsonView token;
    std::string type;
    MessageAddress address;

    // The last dot divides the name: "a.b.Iface.Method" gives the interface "a.b.Iface" and the
    // member "Method". Both functions count on a dot being there, which textReceived checks before
    // it passes the message on.
    std::string interface() const { return address.name.substr(0, dot()); }
    std::string member() const { return address.name.substr(dot() + 1); }
    std::size_t dot() const { return address.name.rfind('.'); }
};

/// A message for a log line. Its secrets are taken out only if the line is written.
struct JsonWsCommunicationTask::Loggable {
    const JsonWsCommunicationTask& task;
    const std::string& text;

    // namesSecret locks the task's mutex, so a Loggable must not be written while that mutex is
    // held.
    std::ostream& writeTo(std::ostream& stream) const {
        return task.namesSecret(text) ? stream << message::withoutContent(text) : stream << text;
    }
    friend std::ostream& operator<<(std::ostream& stream, const Loggable& message) { return message.writeTo(stream); }
};

std::shared_ptr<JsonWsCommunicationTask> JsonWsCommunicationTask::create(const core::ResourcesBinder& resources,
                                                                         const EndpointLimits& endpointLimits,
                                                                         const BacklogLimits& backlogLimits) {
    auto task = core::makeShared<JsonWsCommunicationTask>(resources.model, resources, endpointLimits, backlogLimits);
    // Made here and not in the constructor, because the provider takes a shared pointer to the
    // task, and there is none before the task is complete. The member is set before the provider
    // is registered, since providerStatusChanged uses it without a check.
    task->m_InterfaceStatus = core::makeShared<InterfaceStatusProvider>(resources.model, task);
    task->registerProvider(task->m_InterfaceStatus);
    return task;
}

JsonWsCommunicationTask::JsonWsCommunicationTask(const core::ResourcesBinder& resources,
                                                 const EndpointLimits& endpointLimits,
                                                 const BacklogLimits& backlogLimits)
    : m_Resources(resources),
      m_EndpointLimits(endpointLimits),
      m_BacklogLimits(backlogLimits),
      m_ExternalServices(core::makeShared<ExternalServiceHandler>(resources.model, *this)) {}

JsonWsCommunicationTask::~JsonWsCommunicationTask() {
    if (m_Started) {
        m_Log.warn("destroying JsonWsCommunicationTask without stopping before!");
    }
}

void JsonWsCommunicationTask::addWebsocketServer(std::uint16_t port) {
    m_Log.debug("add websocket server on port %u", port);
    // Only boot starts endpoints, so add them before it. The list of endpoints isn't guarded by
    // the mutex.
    m_Endpoints.push_back(makeWebsocketServer(*this, port, m_EndpointLimits));
}

void JsonWsCommunicationTask::addWebsocketClient(const std::string& url) {
    if (!isWebsocketUrl(url)) {
        m_Log.error("ignoring invalid websocket URL: %s", url.c_str());
        return;
    }
    m_Log.debug("add websocket client for URL %s", url.c_str());
    m_Endpoints.push_back(makeWebsocketClient(*this, url, m_EndpointLimits));
}

std::uint16_t JsonWsCommunicationTask::port() const {
    // The first endpoint that reports a port decides; 0 means that none does.
    const auto server = std::find_if(m_Endpoints.begin(), m_Endpoints.end(),
                                     [](const auto& endpoint) { return endpoint->port() != 0; });
    return server == m_Endpoints.end() ? 0 : (*server)->port();
}

void JsonWsCommunicationTask::boot() {
    m_Log.debug("starting JsonWsCommunicationTask");
    {
        const std::lock_guard lock(m_Mutex);
        // A second call finds the flag set and leaves the endpoints alone. The flag is set before
        // they start, because a connection may open at once, and callMethod refuses to work while
        // the flag is false.
        if (std::exchange(m_Started, true)) {
            return;
        }
    }
    if (m_Endpoints.empty()) {
        m_Log.warn("no connection sources defined!");
    }
    for (const auto& endpoint : m_Endpoints) {
        endpoint->start();
    }
}

void JsonWsCommunicationTask::finish() {
    {
        const std::lock_guard lock(m_Mutex);
        // Cleared first, so that callMethod, registerSignal and send do nothing more while the
        // endpoints go down.
        if (!std::exchange(m_Started, false)) {
            return;
        }
    }
    m_Log.debug("stopping JsonWsCommunicationTask");
    // Destroyed without the mutex, since an endpoint may still report closed connections, and
    // connectionClosed locks it. The endpoints are gone afterwards: another boot needs them to be
    // added again.
    m_Endpoints.clear();
    std::vector<ConnectionId> left;  // by endpoints that didn't wait for their peers
    {
        const std::lock_guard lock(m_Mutex);
        // The ids are copied because connectionClosed locks the mutex itself and removes entries
        // from this map. Closing what is left makes sure that pending calls and subscriptions are
        // told of their end.
        for (const auto& [id, connection] : m_Connections) {
            left.push_back(id);
        }
    }
    for (const auto id : left) {
        connectionClosed(id);
    }
}

bool JsonWsCommunicationTask::registerProvider(std::shared_ptr<ProviderBase> provider) {
    const auto secrets = provider->secretNames();
    {
        const std::lock_guard lock(m_Mutex);
        // The key is component and interface together, so one component can have several
        // providers, but not two for the same interface. A refused provider adds no secret names
        // and isn't told that it is registered.
        if (!m_Providers.emplace(ProviderKey(provider->component(), provider->interface()), provider).second) {
            return false;
        }
        m_SecretNames.insert(m_SecretNames.end(), secrets.begin(), secrets.end());
    }
    // Without the mutex, since a provider that becomes available is published to the peers, and
    // send locks the mutex for each of them.
    provider->registered();
    return true;
}

bool JsonWsCommunicationTask::registerFacade(std::shared_ptr<Facade> facade) {
    const auto secrets = facade->secretNames();
    const std::lock_guard lock(m_Mutex);
    // Compares pointers: the same facade is refused the second time, while two facades for one
    // interface are both accepted.
    if (std::find(m_Facades.begin(), m_Facades.end(), facade) != m_Facades.end()) {
        return false;
    }
    facade->attach(shared_from_this());
    m_SecretNames.insert(m_SecretNames.end(), secrets.begin(), secrets.end());
    m_Facades.push_back(std::move(facade));
    return true;
}

// ---- Messages of this side

bool JsonWsCommunicationTask::callMethod(ConnectionId connection, const MessageAddress& operation, const JsonText& args,
                                         core::AutoPtr<IMethodCallResultHandler> handler) {
    // All threads that call meet at the mutex, so the entry is made before.
    std::map<std::uint32_t, Request> request;
    // The 0 is a placeholder until the token is known. Taking the node out of this map and putting
    // it into the connection's map needs no memory, so the insertion can't fail for lack of it.
    // The request keeps the address of the operation, not a copy, so the operation has to stay in
    // place until the call has ended.
    request.emplace(0, Request{&operation, std::move(handler)});
    auto entry = request.extract(0);
    std::uint32_t token = 0;
    std::shared_ptr<IMessageQueue> queue;
    {
        const std::lock_guard lock(m_Mutex);
        Connection* const open = find(connection);
        if (!m_Started || !open) {
            return false;
        }
        auto& requests = open->requests;
        // The count wraps around within years, and an answer without a token counts as 0.
        while (token == 0 || requests.count(token) != 0) {
            // After 4294967295 the count gives 0, which is skipped, then 1; if call 1 is still
            // pending, the next one gets 2. Without the search, two pending calls could share a
            // token.
            token = ++m_LastToken;
        }
        entry.key() = token;
        requests.insert(requests.end(), std::move(entry));
        open->backlog->resume();  // the answer has to be read
        // The shared pointer keeps the queue alive for the push below, even if the connection is
        // closed as soon as the mutex is released.
        queue = open->queue;
    }
    // The request is entered before the message goes out, because the answer may arrive on another
    // thread before push returns.
    try {
        push(connection, *queue, message::request(operation, args, token));
    } catch (const std::bad_alloc&) {  // not sent, so nobody would answer it
        const std::lock_guard lock(m_Mutex);
        if (Connection* const open = find(connection)) {
            // Taken back so that the handler isn't told of an end later on, in addition to the
            // exception. It is destroyed with the entry, after the mutex is released. If the
            // connection was closed in the meantime, there is nothing to take back: closing has
            // taken the call along.
            entry = open->requests.extract(token);
        }
        throw;
    }
    return true;
}

bool JsonWsCommunicationTask::registerSignal(ConnectionId connection, const MessageAddress& attribute,
                                             core::AutoPtr<ISignalReceiveHandler> handler) {
    std::string text = message::registration(attribute);  // first: without memory for it, nothing has changed
    std::shared_ptr<IMessageQueue> queue;
    {
        const std::lock_guard lock(m_Mutex);
        Connection* const open = find(connection);
        if (!m_Started || !open) {
            return false;
        }
        // An existing subscription stays as it is, and the queue then stays null, which is how the
        // duplicate is recognised below. The handler is in place before the peer is asked, so that
        // its first signal finds it.
        if (open->subscriptions.emplace(attribute, std::move(handler)).second) {
            queue = open->queue;
        }
    }
    if (!queue) {
        m_Log.error("registerSignal: signal already registered: %s.%s", attribute.component.c_str(),
                    attribute.name.c_str());
        return false;
    }
    push(connection, *queue, std::move(text));
    return true;
}

bool JsonWsCommunicationTask::unregisterSignal(ConnectionId connection, const MessageAddress& attribute) {
    core::AutoPtr<ISignalReceiveHandler> handler;  // destroyed without the mutex
    std::shared_ptr<IMessageQueue> queue;
    {
        const std::lock_guard lock(m_Mutex);
        if (Connection* const open = find(connection)) {
            // Removed before the peer hears of it. Signals that are still on their way find no
            // subscription and are only logged as unexpected.
            if (auto node = open->subscriptions.extract(attribute)) {
                handler = std::move(node.mapped());
                queue = open->queue;
            }
        }
    }
    if (!queue) {
        m_Log.error("unregisterSignal: signal not registered: %s.%s", attribute.component.c_str(),
                    attribute.name.c_str());
        return false;
    }
    base::memory::insist([&] { push(connection, *queue, message::unregistration(attribute)); });
    return true;
}

void JsonWsCommunicationTask::send(ConnectionId connection, std::string text) {
    std::shared_ptr<IMessageQueue> queue;
    bool started = false;
    {
        const std::lock_guard lock(m_Mutex);
        started = m_Started;
        // A connection may close between the caller's decision to send and this line, so an
        // unknown id leads to a warning and the text is dropped.
        if (const Connection* const open = find(connection)) {
            queue = open->queue;
        }
    }
    if (!started) {
        m_Log.debug("discarding message; communication task has been shut down already");
    } else if (!queue) {
        m_Complaints.warn(m_Log, 0, "failed to send message; unknown connection id: ", connection);
    } else {
        push(connection, *queue, std::move(text));
    }
}

void JsonWsCommunicationTask::push(ConnectionId connection, IMessageQueue& queue, std::string text) const {
    if (m_MessageLog.isVerboseEnabled()) {
        // Logged before the push, which moves the text away.
        base::log::VerboseStream(&m_MessageLog, true) << "OUT c=" << connection << ": " << Loggable{*this, text};
    }
    queue.push(std::move(text));
}

void JsonWsCommunicationTask::providerStatusChanged(const ProviderBase& provider, bool available) {
    m_InterfaceStatus->publish(provider, available);
}

std::vector<std::shared_ptr<ProviderBase>> JsonWsCommunicationTask::providers() const {
    const std::lock_guard lock(m_Mutex);
    std::vector<std::shared_ptr<ProviderBase>> providers;
    // In the order of the keys, thus by component first. InterfaceStatusProvider relies on that
    // when it groups interfaces. The copy lets callers use the providers without the mutex.
    std::transform(m_Providers.begin(), m_Providers.end(), std::back_inserter(providers),
                   [](const auto& entry) { return entry.second; });
    return providers;
}

std::vector<std::shared_ptr<Facade>> JsonWsCommunicationTask::facades() const {
    const std::lock_guard lock(m_Mutex);
    return m_Facades;
}

// ---- What happens at the endpoints

ConnectionId JsonWsCommunicationTask::connectionOpened(std::shared_ptr<IMessageQueue> queue) {
    auto backlog = std::make_shared<Backlog>(queue, m_BacklogLimits, m_BacklogOfAll);
    ConnectionId connection = 0;
    {
        const std::lock_guard lock(m_Mutex);
        connection = ++m_LastConnection;
        // Entered before the external services hear of the connection, because their question to
        // the peer is a call and needs an open connection.
        m_Connections[connection] = {std::move(queue), std::move(backlog), {}, {}};
    }
    m_Log.debug("connection opened (connectionId=%u)", connection);
    try {
        m_ExternalServices->connectionOpened(connection);
    } catch (...) {  // the endpoint closes the connection, and the peer comes again
        // The caller gets no id when this throws, so the entry has to be removed here.
        connectionClosed(connection);
        throw;
    }
    return connection;
}

void JsonWsCommunicationTask::connectionClosed(ConnectionId connection) {
    // Once the node is out of the map, no new call or subscription can be added to it, and no
    // answer can take one. What it holds is therefore told of the end exactly once, and without
    // the mutex.
    decltype(m_Connections)::node_type closed;
    {
        const std::lock_guard lock(m_Mutex);
        closed = m_Connections.extract(connection);
    }
    if (!closed) {
        m_Log.error("processCloseConnection: invalid message queue");
        return;
    }
    m_Log.debug("connection closed (connectionId=%u)", connection);
    m_ExternalServices->connectionClosed(connection);
    std::vector<std::shared_ptr<ProviderBase>> all;
    base::memory::insistForever([&] { all = providers(); });
    for (const auto& provider : all) {
        provider->connectionClosed(connection);
    }
    for (const auto& [token, request] : closed.mapped().requests) {
        request.handler->onBuiltinError(BuiltinError::NotProcessed);
    }
    for (const auto& [attribute, handler] : closed.mapped().subscriptions) {
        handler->onRegistrationEnded();
    }
}

bool JsonWsCommunicationTask::mayRead(ConnectionId connection) {
    std::unique_lock lock(m_Mutex);  // so that callMethod either is seen here or sees the pause
    const Connection* const open = find(connection);
    if (!open) {
        return true;
    }
    // The question is recognised by its address, not by its text, so it has to be passed to
    // callMethod as the very object that question() returns. A pending question alone doesn't
    // count as an owed answer; a single call of another operation does.
    const auto& requests = open->requests;
    // Every peer is asked for its interfaces, and no application waits for that.
    const bool isAnswerOwed = std::any_of(requests.begin(), requests.end(), [this](const auto& request) {
        return request.second.operation != &m_ExternalServices->question();
    });
    if (open->backlog->mayRead(isAnswerOwed)) {
        return true;
    }
    // Taken while the mutex is held and logged after it is released.
    const auto pause = open->backlog->takeLongPause();
    lock.unlock();
    if (pause) {
        m_Complaints.warn(m_Log, connection,
                          "not reading from a peer until the application catches up: ", pause->values,
                          " values wait for callbacks and ", pause->requests, " requests for answers, ",
                          pause->bytes / 1024, " KB from this peer and ", pause->bytesOfAll / 1024, " KB from all");
    }
    return false;
}

// ---- Messages of the peers

void JsonWsCommunicationTask::textReceived(ConnectionId connection, std::string text) {
    struct Kind {
        const char* type;
        const char* nameKey;
        void (JsonWsCommunicationTask::*process)(const Incoming&);
    };
    // The type selects both the key that holds the name and the function to call. Registering and
    // unregistering share one function, which looks at the type again.
    static constexpr Kind kinds[] = {
        {"request", "method", &JsonWsCommunicationTask::processRequest},
        {"result", "method", &JsonWsCommunicationTask::processResult},
        {"signal", "signal", &JsonWsCommunicationTask::processSignal},
        {"error", "method", &JsonWsCommunicationTask::processError},
        {"register", "signal", &JsonWsCommunicationTask::processRegistration},
        {"unregister", "signal", &JsonWsCommunicationTask::processRegistration},
    };

    if (m_MessageLog.isVerboseEnabled()) {
        base::log::VerboseStream(&m_MessageLog) << "IN c=" << connection << ": " << Loggable{*this, text};
    }
    const JsonDocument document(text);
    if (!document.isValid()) {
        return refuseText(connection, text, "invalid JSON object: ");
    }
    const JsonView message = document.root();
    auto type = message::textOf(message["type"]);
    auto component = message::textOf(message["component"]);
    const JsonView token = message["token"];
    if (!message.isObject() || !type || !component || token.isLargerThan(message::MaxNameSize)) {
        // A token is sent back with the answer, so its size is limited like that of a name. A
        // missing type differs from "error" and is answered; an error is only logged.
        return refuseText(connection, text, "invalid JSON message: ", type != "error");
    }
    const auto* const kind = std::find_if(std::begin(kinds), std::end(kinds),
                                          [&type](const Kind& candidate) { return *type == candidate.type; });
    if (kind == std::end(kinds)) {
        m_Complaints.warn(m_Log, connection, "unsupported message type \"", *type, '"');
        return send(connection, message::signalError({*component, ""}, BuiltinError::UnsupportedMessageType,
                                                     "unsupported message type: '" + *type + "'"));
    }
    // An error without a "method" is about a signal, so its name is read from "signal" and not
    // from the key in the table.
    const bool concernsSignal = *type == "error" && message["method"].isNull();
    auto name = message::textOf(message[concernsSignal ? "signal" : kind->nameKey]);
    if (!name) {
        return refuseText(connection, text, "invalid JSON message: ", *type != "error");
    }
    const Incoming incoming{
        connection, text, message, token, std::move(*type), {std::move(*component), std::move(*name)}};
    if (concernsSignal && message["signal"].isNull()) {
        return;  // names neither method nor signal
    }
    if (incoming.dot() == std::string::npos) {
        return refuseName(incoming, kind->nameKey);
    }
    (this->*kind->process)(incoming);
}

void JsonWsCommunicationTask::processRequest(const Incoming& incoming) {
    const auto& [component, name] = incoming.address;
    const JsonText token = incoming.token.text();
    const auto provider = findProvider(component, incoming.interface());
    if (!provider) {
        m_Complaints.warn(m_Log, incoming.connection, "receiver not found (component=", component,
                          ", interface=", incoming.interface(), ')');
        return send(incoming.connection,
                    message::methodError(incoming.address, BuiltinError::InvalidMethod,
                                         "method '" + name + "' not found in component '" + component + "'", token));
    }
    m_Log.verbose("found provider (component=%s, interface=%s)", component.c_str(), provider->interface().c_str());
    // The request is counted in the backlog before the provider sees it. If the backlog refuses
    // it, the provider gets an empty entry and has to cope with that.
    if (!provider->handleRequest(incoming.member(), incoming.message["args"], token, incoming.connection,
                                 admit(incoming, Backlog::Kind::Request))) {
        m_Complaints.warn(m_Log, incoming.connection,
                          "failed to process JSON message: ", Loggable{*this, incoming.text});
    }
}

void JsonWsCommunicationTask::processRegistration(const Incoming& incoming) {
    const auto& [component, name] = incoming.address;
    const auto provider = findProvider(component, incoming.interface());
    if (!provider) {
        m_Complaints.warn(m_Log, incoming.connection, "receiver not found (component=", component, ", signal=", name,
                          ')');
        return send(incoming.connection, message::signalError(incoming.address, BuiltinError::InvalidSignal,
                                                              "signal not found: '" + component + '.' + name + "'"));
    }
    // A missing "forceSend", or one that isn't a boolean, counts as false.
    const bool forceSend = incoming.message["forceSend"].boolean().value_or(false);
    const bool served = incoming.type == "register"
                            ? provider->handleRegister(incoming.member(), forceSend, incoming.connection)
                            : provider->handleUnregister(incoming.member(), incoming.connection);
    if (!served) {
        m_Complaints.warn(m_Log, incoming.connection,
                          "failed to process JSON message: ", Loggable{*this, incoming.text});
    }
}

void JsonWsCommunicationTask::processResult(const Incoming& incoming) {
    // A token that is there but isn't a 32-bit number makes the message malformed, and the peer is
    // told. A missing one is only logged by takeCall, since no pending call has the token 0.
    if (!incoming.token.isNull() && !incoming.token.integer<std::uint32_t>()) {
        return refuseText(incoming.connection, incoming.text, "invalid JSON message: ");
    }
    if (const auto handler = takeCall(incoming)) {
        handler->onResult(incoming.message["args"]);
    }
}

void JsonWsCommunicationTask::processSignal(const Incoming& incoming) {
    // The handler is called without the mutex, because it may cancel its own subscription: with an
    // empty entry from admit, a facade calls unregisterSignal, which locks the mutex.
    if (const auto handler = findSubscription(incoming)) {
        handler->onSignal(incoming.message["args"], admit(incoming, Backlog::Kind::Value));
    } else {
        m_Complaints.warn(m_Log, incoming.connection, "unexpected signal: ", Loggable{*this, incoming.text});
    }
}

void JsonWsCommunicationTask::processError(const Incoming& incoming) {
    const JsonView error = incoming.message["builtinError"];
    const auto name = message::textOf(error).value_or("");
    const auto known = builtinErrorOf(name);
    if (incoming.message["method"].isNull()) {
        // These two answer a message of ours that has crossed a cancellation. The subscription we hold is good.
        const bool isEnd = known != BuiltinError::AlreadyRegistered && known != BuiltinError::NotRegistered;
        // An error name that isn't known gives an empty value, which differs from both exceptions,
        // so it ends the subscription as well.
        const auto handler = isEnd ? takeSubscription(incoming) : findSubscription(incoming);
        if (!handler) {
            warnUnexpected(incoming);
        } else if (isEnd) {
            handler->onRegistrationEnded();
        }
        return;
    }
    const auto handler = takeCall(incoming);
    if (!handler) {
        return;
    }
    // Without a builtin error the answer is the operation's own error, and the handler gets its
    // content. A builtin error with an unknown name is logged and passed on as GeneralError, so
    // the call ends in either case.
    if (error.isNull()) {
        return handler->onCustomError(incoming.message["customError"]);
    }
    if (!known) {
        m_Complaints.warn(m_Log, incoming.connection, "unexpected builtin error: ", name);
    }
    handler->onBuiltinError(known.value_or(BuiltinError::GeneralError));
}

/// An error is never answered: two peers would answer each other for ever.
void JsonWsCommunicationTask::refuseText(ConnectionId connection, const std::string& text, const char* problem,
                                         bool isAnswered) {
    m_Complaints.warn(m_MessageLog, connection, problem, Loggable{*this, text});
    // The component and name can't be relied on here, so the answer has an empty address.
    if (isAnswered) {
        send(connection, message::signalError({}, BuiltinError::MalformedMessage, ""));
    }
}

void JsonWsCommunicationTask::refuseName(const Incoming& incoming, const char* kind) {
    const auto& name = incoming.address.name;
    m_Complaints.warn(m_Log, incoming.connection, "malformed ", kind, " name: \"", name, '"');
    if (incoming.type == "request") {
        send(incoming.connection, message::methodError(incoming.address, BuiltinError::InvalidMethod,
                                                       "malformed method name: '" + name + "'", incoming.token.text()));
    } else if (incoming.type != "error") {
        send(incoming.connection,
             message::signalError(incoming.address, BuiltinError::InvalidSignal, "malformed method name"));
    }
}

void JsonWsCommunicationTask::warnUnexpected(const Incoming& incoming) {
    m_Complaints.warn(m_Log, incoming.connection, "unexpected result message: \"", Loggable{*this, incoming.text}, '"');
}

// ---- Looking things up

/// Null if it isn't open. Call it with the mutex held.
JsonWsCommunicationTask::Connection* JsonWsCommunicationTask::find(ConnectionId connection) {
    // The pointer is good only while the mutex is held, since connectionClosed may remove the
    // entry afterwards. Copy what is needed later, such as the queue.
    const auto entry = m_Connections.find(connection);
    return entry == m_Connections.end() ? nullptr : &entry->second;
}

std::shared_ptr<ProviderBase> JsonWsCommunicationTask::findProvider(const std::string& component,
                                                                    const std::string& interface) const {
    const std::lock_guard lock(m_Mutex);
    const auto entry = m_Providers.find({component, interface});
    return entry == m_Providers.end() ? nullptr : entry->second;
}

/// Removes the pending call that the message answers. Null, with a line in the log, when there is none.
core::AutoPtr<IMethodCallResultHandler> JsonWsCommunicationTask::takeCall(const Incoming& incoming) {
    const auto token = incoming.token.integer<std::uint32_t>();
    std::map<std::uint32_t, Request>::node_type answered;
    if (token) {
        const std::lock_guard lock(m_Mutex);
        if (Connection* const open = find(incoming.connection)) {
            const auto request = open->requests.find(*token);
            // Token and operation must both match. If a peer answers call 7 under the name of
            // another method, call 7 stays pending and the answer is logged as unexpected.
            if (request != open->requests.end() && *request->second.operation == incoming.address) {
                // Whoever extracts the request owns its handler, so a repeated answer or a closing
                // connection can't end the same call again.
                answered = open->requests.extract(request);
            }
        }
    }
    if (!answered) {
        warnUnexpected(incoming);
        return nullptr;
    }
    return std::move(answered.mapped().handler);
}

core::AutoPtr<ISignalReceiveHandler> JsonWsCommunicationTask::findSubscription(const Incoming& incoming) {
    const std::lock_guard lock(m_Mutex);
    if (Connection* const open = find(incoming.connection)) {
        const auto subscription = open->subscriptions.find(incoming.address);
        if (subscription != open->subscriptions.end()) {
            // A second reference, which keeps the handler alive for the caller if the subscription
            // is removed meanwhile.
            return subscription->second;
        }
    }
    return nullptr;
}

/// The same, but removes the subscription.
core::AutoPtr<ISignalReceiveHandler> JsonWsCommunicationTask::takeSubscription(const Incoming& incoming) {
    const std::lock_guard lock(m_Mutex);
    if (Connection* const open = find(incoming.connection)) {
        if (auto subscription = open->subscriptions.extract(incoming.address)) {
            return std::move(subscription.mapped());
        }
    }
    return nullptr;
}

Backlog::Entry JsonWsCommunicationTask::admit(const Incoming& incoming, Backlog::Kind kind) {
    Backlog::Entry entry;
    {
        const std::lock_guard lock(m_Mutex);
        // Throws if the connection isn't open, so call it only while a message of that connection
        // is being processed. The size of the whole text is counted, not just that of its
        // arguments.
        entry = m_Connections.at(incoming.connection).backlog->admit(kind, incoming.text.size());
    }
    if (!entry) {
        m_Complaints.warn(m_Log, incoming.connection, "refusing ", incoming.address.name,
                          ": the application isn't consuming messages");
    }
    return entry;
}

/// Searches the text, so that it also works for one that can't be parsed.
bool JsonWsCommunicationTask::namesSecret(const std::string& text) const {
    // Copied, so that a long text isn't searched with the mutex held. A name counts wherever it
    // occurs, even inside a value, so a line may lose its content without need but not keep it
    // when a secret is named.
    std::vector<std::string> secretNames;
    {
        const std::lock_guard lock(m_Mutex);
        secretNames = m_SecretNames;
    }
    return std::any_of(secretNames.begin(), secretNames.end(),
                       [&text](const std::string& name) { return text.find(name) != std::string::npos; });
}

}  // namespace qo::iface::adaptor::jsonws
