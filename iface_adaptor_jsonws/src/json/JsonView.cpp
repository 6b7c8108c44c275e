/*
 * Converts a value in a document's words to C++ numbers, looks up members, and writes the value
 * back as JSON text. Number conversions go by the kind in the head word and give nullopt for what
 * doesn't fit. text() passes one JsonWriter to write(), which calls itself for the items of arrays
 * and objects.
 */
#include "JsonWriter.h"

#include <qo/iface/adaptor/jsonws/JsonView.h>

#include <cmath>
#include <map>

namespace qo::iface::adaptor::jsonws {

std::optional<std::int64_t> JsonView::negativeInteger() const {
    if (kind() == Kind::Negative) {
        return wide<std::int64_t>();
    }
    const double number = kind() == Kind::Real ? wide<double>() : 0;
    // -2^63 is itself an int64, so it is allowed. -0.0 isn't below 0 and is left to
    // otherInteger(); NaN fails the comparisons.
    const bool fits = number < 0 && number >= -0x1p63 && std::trunc(number) == number;
    return fits ? std::optional(static_cast<std::int64_t>(number)) : std::nullopt;
}

/// One that is neither small nor negative.
std::optional<std::uint64_t> JsonView::otherInteger() const {
    if (kind() == Kind::Large) {
        return wide<std::uint64_t>();
    }
    const double number = kind() == Kind::Real ? wide<double>() : -1;
    // 2^64 is excluded: the largest uint64 has no double of its own and would round up to it.
    const bool fits = number >= 0 && number < 0x1p64 && std::trunc(number) == number;
    return fits ? std::optional(static_cast<std::uint64_t>(number)) : std::nullopt;
}

std::optional<double> JsonView::real() const {
    switch (kind()) {
        case Kind::Small:
            return payload();
        case Kind::Negative:
            return static_cast<double>(wide<std::int64_t>());
        case Kind::Large:
            return static_cast<double>(wide<std::uint64_t>());
        case Kind::Real:
            return wide<double>();
        default:
            return std::nullopt;
    }
}

std::optional<float> JsonView::singleReal() const {
    // Long integers would be rounded twice on the way through a double.
    if (kind() == Kind::Negative) {
        return static_cast<float>(wide<std::int64_t>());
    }
    if (kind() == Kind::Large) {
        return static_cast<float>(wide<std::uint64_t>());
    }
    // Halfway between the largest float and 2^128. A tie rounds to even, which here is infinity,
    // so the limit itself is excluded.
    constexpr double roundsToInfinity = 0x1.ffffffp127;
    const auto number = real();
    return number && std::abs(*number) < roundsToInfinity ? std::optional(static_cast<float>(*number)) : std::nullopt;
}

// The last of several members with the same name wins: "a" in {"a":1,"a":2} gives 2. Without a
// match the result is a default JsonView.
JsonView JsonView::operator[](std::string_view name) const {
    JsonView found;
    forEachMember([&](std::string_view candidate, JsonView value) {
        if (candidate == name) {
            found = value;
        }
    });
    return found;
}

JsonText JsonView::text() const {
    if (kind() == Kind::Small) {
        return JsonText(std::to_string(payload()));  // the usual token, which needs no memory this way
    }
    JsonWriter writer;
    write(writer);
    return JsonText(writer.take());
}

bool JsonView::isLargerThan(std::size_t size) const {
    std::size_t sum = 0;
    const Word* const last = next().m_Word;
    // Walks the words in order without recursion and stops once the sum exceeds the size. ["ab",7]
    // counts 1 + 3 + 1 = 5, so it is larger than 4 but not than 5.
    for (JsonView value = *this; value.m_Word != last && sum <= size;) {
        sum += 1 + (value.kind() == Kind::String ? value.payload() : 0);
        // Arrays and objects are entered, not skipped. This needs them to be the last kinds.
        value = value.kind() < Kind::Array ? value.next() : value.firstItem();
    }
    return sum > size;
}

void JsonView::write(JsonWriter& writer) const {
    switch (kind()) {
        case Kind::Null:
            return writer.raw("null");
        case Kind::Bool:
            return writer.boolean(payload() != 0);
        case Kind::Small:
            return writer.integer(payload());
        case Kind::Negative:
            return writer.integer(wide<std::int64_t>());
        case Kind::Large:
            return writer.integer(wide<std::uint64_t>());
        case Kind::Real:
            return writer.real(wide<double>());
        case Kind::String:
            return writer.string(*string());
        case Kind::Array:
            writer.raw('[');
            for (const JsonView element : *this) {
                element.write(writer);
                writer.raw(',');
            }
            return writer.close(']');
        case Kind::Object:
            break;
    }
    // Sorts the members by name and keeps the last of duplicates: {"b":1,"a":2,"b":3} becomes
    // {"a":2,"b":3}.
    std::map<std::string_view, JsonView> members;
    forEachMember([&](std::string_view name, JsonView value) { members[name] = value; });
    writer.raw('{');
    for (const auto& [name, value] : members) {
        writer.string(name);
        writer.raw(':');
        value.write(writer);
        writer.raw(',');
    }
    writer.close('}');
}

}  // namespace qo::iface::adaptor::jsonws
