/*
 * Passes a client's method calls and signal subscriptions on to the derived provider while the
 * service is connected, and otherwise answers with an error message. Replies and status changes go
 * out through the task, which is held weakly: once it is gone, they are dropped silently. The
 * connected flag is tested before anything is passed on, yet it may change right afterwards, so
 * request() can still come back as refused.
 */
#include <qo/iface/adaptor/jsonws/JsonWsCommunicationTask.h>
#include <qo/iface/adaptor/jsonws/ProviderBase.h>

#include <utility>

namespace qo::iface::adaptor::jsonws {

bool ProviderBase::handleRequest(const std::string& method, JsonView args, const JsonText& token,
                                 ConnectionId connection, Backlog::Entry entry) {
    // A false from handleRequest() means that an error with the request's token was already handed
    // to send().
    const auto refuse = [&](BuiltinError error, const char* description) {
        send(connection, message::methodError(address(method), error, description, token));
        return false;
    };
    if (!m_Connected) {
        return refuse(BuiltinError::NotProcessed, "server not connected");
    }
    switch (request(method, args, token, connection, std::move(entry))) {
        case Outcome::Unknown:
            return refuse(BuiltinError::InvalidMethod, "method not available");
        case Outcome::Refused:
            return refuse(BuiltinError::NotProcessed, "failed to pass message to server");
        case Outcome::Served:
            break;
    }
    return true;
}

bool ProviderBase::handleRegister(const std::string& signal, bool forceSend, ConnectionId connection) {
    // The order matters: while disconnected, && keeps registerClient() from being called, and the
    // client gets one error, not two.
    return checkConnected(signal, connection) &&
           checkKnown(registerClient(signal, forceSend, connection), signal, connection);
}

bool ProviderBase::handleUnregister(const std::string& signal, ConnectionId connection) {
    return checkConnected(signal, connection) && checkKnown(unregisterClient(signal, connection), signal, connection);
}

bool ProviderBase::checkConnected(const std::string& signal, ConnectionId connection) const {
    // Read once, so that reply and result agree even if the flag changes in between.
    const bool connected = m_Connected;
    if (!connected) {
        send(connection, message::signalError(address(signal), BuiltinError::NotProcessed, "server not connected"));
    }
    return connected;
}

bool ProviderBase::checkKnown(bool known, const std::string& signal, ConnectionId connection) const {
    if (!known) {
        send(connection, message::signalError(address(signal), BuiltinError::InvalidSignal, "signal not available"));
    }
    return known;
}

bool ProviderBase::setConnected(bool connected) {
    // Swaps and compares in one step: of several callers that report the same change, one notifies
    // the task and the others get false.
    if (m_Connected.exchange(connected) == connected) {
        return false;
    }
    if (const auto task = m_Task.lock()) {
        task->providerStatusChanged(*this, connected);
    }
    return true;
}

void ProviderBase::send(ConnectionId connection, std::string text) const {
    if (const auto task = m_Task.lock()) {
        task->send(connection, std::move(text));
    }
}

}  // namespace qo::iface::adaptor::jsonws
