#include <qo/iface/adaptor/jsonws/Message.h>

#include <json/reader.h>
#include <json/writer.h>

#include <algorithm>
#include <exception>
#include <iterator>
#include <memory>
#include <utility>

namespace qo::iface::adaptor::jsonws {

namespace {

struct ErrorName {
    BuiltinError error;
    const char* name;
};

constexpr ErrorName errorNames[] = {
    {BuiltinError::GeneralError, "GeneralError"},
    {BuiltinError::MalformedMessage, "MalformedMessage"},
    {BuiltinError::UnsupportedMessageType, "UnsupportedMessageType"},
    {BuiltinError::InvalidComponent, "InvalidComponent"},
    {BuiltinError::InvalidMethod, "InvalidMethod"},
    {BuiltinError::InvalidSignal, "InvalidSignal"},
    {BuiltinError::InvalidArguments, "InvalidArguments"},
    {BuiltinError::NotProcessed, "NotProcessed"},
    {BuiltinError::RegistrationCancelled, "RegistrationCancelled"},
    {BuiltinError::AlreadyRegistered, "AlreadyRegistered"},
    {BuiltinError::NotRegistered, "NotRegistered"},
};

// Making a reader or writer costs more than most messages, so each thread keeps its own.
std::string write(const Json::Value& message) {
    thread_local Json::FastWriter writer;
    auto text = writer.write(message);
    if (text.size() > 1024 * 1024) {
        writer = {};  // it would keep that much memory for good
    }
    return text;
}

/// The member of this name, which is a constant: the message needs no copy of it.
Json::Value& entry(Json::Value& message, const char* key) {
    return message[Json::StaticString(key)];
}

/// The address has to stay until the message is written.
Json::Value messageOf(const char* type, const MessageAddress& address, const char* nameKey) {
    Json::Value message(Json::objectValue);
    entry(message, "type") = Json::StaticString(type);
    entry(message, "component") = Json::StaticString(address.component.c_str());
    entry(message, nameKey) = Json::StaticString(address.name.c_str());
    return message;
}

void setUnlessNull(Json::Value& message, const char* key, Json::Value value) {
    if (!value.isNull()) {
        entry(message, key) = std::move(value);
    }
}

std::string builtinError(const MessageAddress& address, const char* nameKey, BuiltinError error,
                         const std::string& description, const Json::Value& token) {
    Json::Value message(Json::objectValue);
    message["type"] = "error";
    if (!address.component.empty()) {
        message["component"] = address.component;
    }
    if (!address.name.empty()) {
        message[nameKey] = address.name;
    }
    setUnlessNull(message, "token", token);
    message["builtinError"] = nameOf(error);
    if (!description.empty()) {
        message["description"] = description;
    }
    return write(message);
}

}  // namespace

const char* nameOf(BuiltinError error) {
    const auto* const entry = std::find_if(std::begin(errorNames), std::end(errorNames),
                                           [error](const ErrorName& candidate) { return candidate.error == error; });
    return entry == std::end(errorNames) ? errorNames[0].name : entry->name;
}

std::optional<BuiltinError> builtinErrorOf(std::string_view name) {
    const auto* const entry = std::find_if(std::begin(errorNames), std::end(errorNames),
                                           [name](const ErrorName& candidate) { return candidate.name == name; });
    return entry == std::end(errorNames) ? std::nullopt : std::optional(entry->error);
}

namespace message {

std::string request(const MessageAddress& address, Json::Value args, std::uint32_t token) {
    Json::Value message = messageOf("request", address, "method");
    entry(message, "args") = std::move(args);
    entry(message, "token") = token;
    return write(message);
}

std::string result(const MessageAddress& address, Json::Value args, const Json::Value& token) {
    Json::Value message = messageOf("result", address, "method");
    setUnlessNull(message, "args", std::move(args));
    setUnlessNull(message, "token", token);
    return write(message);
}

std::string customError(const MessageAddress& address, Json::Value error, const Json::Value& token) {
    Json::Value message = messageOf("error", address, "method");
    setUnlessNull(message, "customError", std::move(error));
    setUnlessNull(message, "token", token);
    return write(message);
}

std::string methodError(const MessageAddress& address, BuiltinError error, const std::string& description,
                        const Json::Value& token) {
    return builtinError(address, "method", error, description, token);
}

std::string signalError(const MessageAddress& address, BuiltinError error, const std::string& description) {
    return builtinError(address, "signal", error, description, {});
}

std::string signal(const MessageAddress& address, Json::Value args, bool valid) {
    Json::Value message = messageOf("signal", address, "signal");
    setUnlessNull(message, "args", std::move(args));
    if (!valid) {
        entry(message, "invalid") = true;
    }
    return write(message);
}

std::string registration(const MessageAddress& address) {
    return write(messageOf("register", address, "signal"));
}

std::string unregistration(const MessageAddress& address) {
    return write(messageOf("unregister", address, "signal"));
}

bool read(const std::string& text, Json::Value& message) {
    thread_local const std::unique_ptr<Json::CharReader> reader(Json::CharReaderBuilder().newCharReader());
    try {
        return reader->parse(text.data(), text.data() + text.size(), &message, nullptr);
    } catch (const std::exception&) {  // nested too deeply
        return false;
    }
}

const Json::Value& member(const Json::Value& value, const char* key) {
    return value.isObject() ? value[key] : Json::Value::nullSingleton();
}

std::optional<std::string> textOf(const Json::Value& value) {
    return value.isArray() || value.isObject() ? std::nullopt : std::optional(value.asString());
}

std::string withoutArgs(const std::string& text) {
    Json::Value message;
    if (!read(text, message) || !message.isObject()) {
        return "(unreadable)";
    }
    message.removeMember("args");
    return write(message);
}

}  // namespace message

}  // namespace qo::iface::adaptor::jsonws
