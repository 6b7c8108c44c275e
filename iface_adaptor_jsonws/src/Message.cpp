/*
 * Builds the JSON texts that are exchanged with a peer, one object and a line break per message,
 * and reads short texts out of received ones. The functions in message pass their parts to an
 * Envelope, which writes them one after another into a JsonWriter and closes the object with its
 * type. Nothing is sorted on the way, so the order of the calls is the order in the text. The
 * table of error names serves both directions, from a BuiltinError to its name and back.
 */
#include "json/JsonWriter.h"

#include <qo/iface/adaptor/jsonws/JsonDocument.h>
#include <qo/iface/adaptor/jsonws/Message.h>

#include <algorithm>
#include <iterator>

namespace qo::iface::adaptor::jsonws {

namespace {

struct ErrorName {
    BuiltinError error;
    const char* name;
};

// nameOf falls back to the first row, so GeneralError has to stay there. An error without a row is
// sent as GeneralError, and builtinErrorOf doesn't recognise its name.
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

/// Writes one message. Add its members in ascending order of their names; finish() adds the last one, "type".
class Envelope {
public:
    explicit Envelope(const MessageAddress& address, const JsonText& content = {})
        : m_Writer(address.component.size() + address.name.size() + content.view().size() + RoomForTheRest) {
        m_Writer.raw('{');
    }

    // Pastes the value unescaped, so it has to be complete JSON already: true gives
    // "invalid":true. The comma can follow at once because finish() still adds a member.
    Envelope& json(std::string_view name, std::string_view value) {
        m_Writer.key(name);
        m_Writer.raw(value);
        m_Writer.raw(',');
        return *this;
    }
    Envelope& unlessNull(std::string_view name, const JsonText& value) {
        return value.isNull() ? *this : json(name, value.view());
    }

    Envelope& string(std::string_view name, std::string_view value) {
        m_Writer.key(name);
        m_Writer.string(value);
        m_Writer.raw(',');
        return *this;
    }
    Envelope& unlessEmpty(std::string_view name, std::string_view value) {
        return value.empty() ? *this : string(name, value);
    }

    std::string finish(std::string_view type) {
        m_Writer.raw(R"("type":")");
        m_Writer.raw(type);
        m_Writer.raw("\"}\n");
        return m_Writer.take();
    }

private:
    // Covers names, quotes and punctuation. A request with the longest 32-bit token, 4294967295,
    // takes 73 characters beside its address and arguments if nothing is escaped. An error's
    // description and token aren't counted.
    static constexpr std::size_t RoomForTheRest = 80;

    JsonWriter m_Writer;
};

// nameKey is "method" or "signal". Both sort between "description" and "token", so one chain keeps
// the order for both kinds of error.
std::string builtinError(const MessageAddress& address, const char* nameKey, BuiltinError error,
                         const std::string& description, const JsonText& token) {
    return Envelope(address)
        .string("builtinError", nameOf(error))
        .unlessEmpty("component", address.component)
        .unlessEmpty("description", description)
        .unlessEmpty(nameKey, address.name)
        .unlessNull("token", token)
        .finish("error");
}

}  // namespace

const char* nameOf(BuiltinError error) {
    const auto* const entry = std::find_if(std::begin(errorNames), std::end(errorNames),
                                           [error](const ErrorName& candidate) { return candidate.error == error; });
    return entry == std::end(errorNames) ? errorNames[0].name : entry->name;
}

// The whole name has to match, case included: "NotRegistered" gives its error, "notregistered"
// gives nullopt. There is no fallback to GeneralError as in nameOf.
std::optional<BuiltinError> builtinErrorOf(std::string_view name) {
    const auto* const entry = std::find_if(std::begin(errorNames), std::end(errorNames),
                                           [name](const ErrorName& candidate) { return candidate.name == name; });
    return entry == std::end(errorNames) ? std::nullopt : std::optional(entry->error);
}

namespace message {

// Unlike in result, args is written without a check for null, so the caller has to supply JSON
// text. The token becomes a bare number: 7 gives "token":7.
std::string request(const MessageAddress& address, const JsonText& args, std::uint32_t token) {
    return Envelope(address, args)
        .json("args", args.view())
        .string("component", address.component)
        .string("method", address.name)
        .json("token", std::to_string(token))
        .finish("request");
}

std::string result(const MessageAddress& address, const JsonText& args, const JsonText& token) {
    return Envelope(address, args)
        .unlessNull("args", args)
        .string("component", address.component)
        .string("method", address.name)
        .unlessNull("token", token)
        .finish("result");
}

std::string customError(const MessageAddress& address, const JsonText& error, const JsonText& token) {
    return Envelope(address, error)
        .string("component", address.component)
        .unlessNull("customError", error)
        .string("method", address.name)
        .unlessNull("token", token)
        .finish("error");
}

std::string methodError(const MessageAddress& address, BuiltinError error, const std::string& description,
                        const JsonText& token) {
    return builtinError(address, "method", error, description, token);
}

std::string signalError(const MessageAddress& address, BuiltinError error, const std::string& description) {
    return builtinError(address, "signal", error, description, {});
}

// The chain is split because "invalid" has to come between "component" and "signal". A valid
// signal doesn't carry that member at all.
std::string signal(const MessageAddress& address, const JsonText& args, bool valid) {
    Envelope envelope(address, args);
    envelope.unlessNull("args", args).string("component", address.component);
    if (!valid) {
        envelope.json("invalid", "true");
    }
    return envelope.string("signal", address.name).finish("signal");
}

std::string registration(const MessageAddress& address) {
    return Envelope(address).string("component", address.component).string("signal", address.name).finish("register");
}

std::string unregistration(const MessageAddress& address) {
    return Envelope(address).string("component", address.component).string("signal", address.name).finish("unregister");
}

// Strings longer than MaxNameSize, arrays and objects give nullopt. Null gives an empty text, and
// other values give their JSON text, so the number 12 becomes "12" and true becomes "true".
std::optional<std::string> textOf(JsonView value) {
    if (const auto string = value.string()) {
        return string->size() <= MaxNameSize ? std::optional<std::string>(*string) : std::nullopt;
    }
    if (value.isArray() || value.isObject()) {
        return std::nullopt;
    }
    return value.isNull() ? std::string() : std::string(value.text().view());
}

std::string withoutContent(const std::string& text) {
    const JsonDocument document(text);
    if (!document.root().isObject()) {
        return "(unreadable)";
    }
    JsonWriter writer;
    writer.raw('{');
    // Works as a list of what may stay: "args", "customError", "description" and unknown members
    // are dropped because they aren't named here. A listed member is dropped too if its value is
    // larger than MaxNameSize.
    for (const char* name :
         {"builtinError", "component", "forceSend", "invalid", "method", "signal", "token", "type"}) {
        const JsonView value = document.root()[name];
        if (!value.isNull() && !value.isLargerThan(MaxNameSize)) {
            writer.key(name);
            writer.raw(value.text().view());
            writer.raw(',');
        }
    }
    writer.close('}');
    writer.raw('\n');
    return writer.take();
}

}  // namespace message

}  // namespace qo::iface::adaptor::jsonws
