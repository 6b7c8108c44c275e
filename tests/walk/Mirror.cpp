/*
 * Holds the types of the definitions against those of the protocol, and carries values between C++
 * and JSON. The C++ side is a list of fields, each with a mirror that knows its type;
 * compareParts() and the mirrors call each other down through nested types. Differences are
 * appended to one list and don't end the comparison, except that parts are skipped where the kinds
 * already differ. show() and fill() take the same fields and find the JSON members by name.
 */
#include "Mirror.h"

#include <algorithm>

namespace walk {
namespace {

using sample::Type;

// Gives false if kind or width differ, which tells the caller not to look at the parts. Types
// without a width have 0 bits. A 32-bit signed number in the definition is called "int32" in the
// message, a real one "float".
bool compareKind(Type::Kind kind, int bits, const Type& type, const std::string& place, Differences& differences) {
    static const std::map<Type::Kind, std::string> names{
        {Type::Bool, "bool"},         {Type::Signed, "int"},
        {Type::Unsigned, "uint"},     {Type::Real, "real"},
        {Type::String, "string"},     {Type::List, "a list"},
        {Type::Map, "a map"},         {Type::Record, "a record"},
        {Type::Variant, "a variant"}, {Type::Enumeration, "an enumeration"}};
    if (kind == type.kind && bits == type.bits) {
        return true;
    }
    const std::string name = kind == Type::Real ? (bits == 32 ? "float" : "double")
                                                : names.at(kind) + (bits == 0 ? "" : std::to_string(bits));
    differences.push_back(place + ": the definition has " + name + ", the protocol " + type.name);
    return false;
}

std::string withType(const std::string& place, const Type& type) {
    return type.name.empty() ? place : place + " (" + type.name + ')';
}

}  // namespace

void compare(const Fields& fields, const Type& type, const std::string& place, Differences& differences) {
    detail::compareParts(Type::Record, fields, type, place, differences);
}

Json::Value show(const Fields& fields) {
    // Stays null, not an empty object, if there are no fields.
    Json::Value json;
    for (const Field& field : fields) {
        json[field.name] = field.mirror->show(field.value);
    }
    return json;
}

void fill(const Fields& fields, const Json::Value& json) {
    for (const Field& field : fields) {
        // A member that the JSON object lacks reaches the mirror as null, since reading a const
        // Json::Value adds nothing to it.
        field.mirror->fill(field.value, json[field.name]);
    }
}

bool compareNames(const std::vector<std::string>& defined, const std::vector<std::string>& described,
                  const std::string& place, Differences& differences) {
    // The list may already hold differences from other places, so only its growth counts here.
    const std::size_t before = differences.size();
    const auto tellMissing = [&](const auto& names, const auto& others, const char* side) {
        for (const std::string& name : names) {
            // Compares how often a name occurs, not just whether it does. For a, a, b against a,
            // b, the line about a comes twice, once for each time it is listed.
            if (std::count(others.begin(), others.end(), name) < std::count(names.begin(), names.end(), name)) {
                differences.push_back(place + ": only the " + side + " has '" + name + "'");
            }
        }
    };
    tellMissing(defined, described, "definition");
    tellMissing(described, defined, "protocol");
    // Nothing is missing on either side, so both lists have the same names and length, and only
    // the order can differ. This also keeps std::mismatch within the second list. For a, b, c
    // against a, c, b, the message names b and c.
    if (differences.size() == before && defined != described) {
        const auto [one, other] = std::mismatch(defined.begin(), defined.end(), described.begin());
        differences.push_back(place + ": the definition has '" + *one + "' where the protocol has '" + *other + "'");
    }
    return differences.size() == before;
}

namespace detail {

void Enumeration::compare(const Type& type, const std::string& place, Differences& differences) const {
    if (compareKind(Type::Enumeration, 0, type, place, differences)) {
        std::vector<std::string> names;
        // Names and their order are compared; the numbers are not.
        std::for_each(begin, end, [&](const auto& enumerator) { names.emplace_back(enumerator.name()); });
        compareNames(names, type.enumerators, withType(place, type), differences);
    }
}

Json::Value Enumeration::show(std::int32_t number) const {
    const auto found = std::find_if(begin, end, [&](const auto& enumerator) { return enumerator.number() == number; });
    // A number without an enumerator is shown as itself, so that it is visible as a difference.
    return found == end ? Json::Value(number) : Json::Value(std::string(found->name()));
}

std::int32_t Enumeration::number(const Json::Value& json) const {
    const std::string name = json.asString();
    return std::find_if(begin, end, [&](const auto& enumerator) { return enumerator.name() == name; })->number();
}

void compareBasic(Type::Kind kind, int bits, const Type& type, const std::string& place, Differences& differences) {
    compareKind(kind, bits, type, place, differences);
}

void compareParts(Type::Kind kind, const Fields& parts, const Type& type, const std::string& place,
                  Differences& differences) {
    if (!compareKind(kind, 0, type, place, differences)) {
        return;
    }
    std::vector<std::string> defined;
    std::vector<std::string> described;
    for (const Field& part : parts) {
        defined.emplace_back(part.name);
    }
    for (const sample::Member& member : type.members) {
        described.push_back(member.name);
        // Parts are matched by name, not by position, so a swapped order doesn't cause false
        // differences inside them. A member without a counterpart is passed over here and reported
        // by compareNames() below.
        for (const Field& part : parts) {
            if (part.name == member.name) {
                part.mirror->compare(*member.type, place + '.' + member.name, differences);
            }
        }
    }
    compareNames(defined, described, withType(place, type), differences);
}

}  // namespace detail
}  // namespace walk
