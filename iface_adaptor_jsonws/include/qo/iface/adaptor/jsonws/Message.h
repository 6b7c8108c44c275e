#pragma once

#include <qo/iface/adaptor/jsonws/JsonText.h>
#include <qo/iface/adaptor/jsonws/JsonView.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>

namespace qo::iface::adaptor::jsonws {

/// An operation or attribute on the wire: the component that provides it, and its name behind that of its interface,
/// such as "com.corvane.navigation.Lifecycle.GetVersion".
struct MessageAddress {
    std::string component;
    std::string name;

    bool operator==(const MessageAddress& other) const { return name == other.name && component == other.component; }
    bool operator<(const MessageAddress& other) const {
        return std::tie(component, name) < std::tie(other.component, other.name);
    }
};

/// Errors of the protocol itself. They travel by name.
enum class BuiltinError : std::int32_t {
    GeneralError = 1,
    MalformedMessage = 2,
    UnsupportedMessageType = 3,
    InvalidComponent = 101,
    InvalidMethod = 102,
    InvalidSignal = 103,
    InvalidArguments = 201,
    NotProcessed = 301,
    RegistrationCancelled = 302,
    AlreadyRegistered = 303,
    NotRegistered = 304,
};

const char* nameOf(BuiltinError error);
std::optional<BuiltinError> builtinErrorOf(std::string_view name);

/// Writes the messages as they travel. What is null is left out, except for the args of a request. All functions may be
/// called from any thread. Received messages are read through a JsonDocument.
namespace message {

std::string request(const MessageAddress& address, const JsonText& args, std::uint32_t token);
std::string result(const MessageAddress& address, const JsonText& args, const JsonText& token);
std::string customError(const MessageAddress& address, const JsonText& error, const JsonText& token);
std::string methodError(const MessageAddress& address, BuiltinError error, const std::string& description,
                        const JsonText& token);

/// An address without a name gives an error that concerns no signal.
std::string signalError(const MessageAddress& address, BuiltinError error, const std::string& description);

/// Pass valid = false for a default value that is sent before the first real one.
std::string signal(const MessageAddress& address, const JsonText& args, bool valid = true);
std::string registration(const MessageAddress& address);
std::string unregistration(const MessageAddress& address);

/// The limit for a type, component, name or token, far above any real one. Errors and log lines repeat these, and
/// escapes can make them six times as long.
constexpr std::size_t MaxNameSize = 4096;

/// A string as it is, null as the empty string, a number or boolean as its text. Nothing for an array, an object, or a
/// string of more than MaxNameSize bytes.
std::optional<std::string> textOf(JsonView value);

/// The message with only the members that identify it, for logs. A secret may be in any other: a peer can quote the
/// "args" of a request in the "description" or "customError" of its error.
std::string withoutContent(const std::string& text);

}  // namespace message

}  // namespace qo::iface::adaptor::jsonws
