#pragma once

#include <json/value.h>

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

/// The messages, as the text that travels. What is null is left out, except for the args of a request. All functions
/// here may be called from any thread, and none of them throws for what a value holds.
namespace message {

std::string request(const MessageAddress& address, Json::Value args, std::uint32_t token);
std::string result(const MessageAddress& address, Json::Value args, const Json::Value& token);
std::string customError(const MessageAddress& address, Json::Value error, const Json::Value& token);
std::string methodError(const MessageAddress& address, BuiltinError error, const std::string& description,
                        const Json::Value& token);

/// An address without a name gives an error that concerns no signal.
std::string signalError(const MessageAddress& address, BuiltinError error, const std::string& description);

/// A value that isn't valid stands in until there is a real one.
std::string signal(const MessageAddress& address, Json::Value args, bool valid = true);
std::string registration(const MessageAddress& address);
std::string unregistration(const MessageAddress& address);

/// Reads a received text; false when it isn't JSON.
bool read(const std::string& text, Json::Value& message);

/// The member, or null when there is none or the value is no object.
const Json::Value& member(const Json::Value& value, const char* key);

/// A string as it is, null as the empty string, a number or boolean as its text; nothing for an array or object.
std::optional<std::string> textOf(const Json::Value& value);

/// The text without the member "args", for logs.
std::string withoutArgs(const std::string& text);

}  // namespace message

}  // namespace qo::iface::adaptor::jsonws
