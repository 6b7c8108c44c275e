/*
 * Generates JSON values that fit a protocol type. make walks the type recursively and draws on
 * counters kept in the object: m_Count varies numbers and strings, m_Choices rotates enumerators
 * and alternatives, and m_Flags and m_Round set the booleans. one returns a single value, while
 * enough repeats it until each choice has occurred and the flags have run through their patterns.
 */
#include "Examples.h"

#include <algorithm>

namespace sample {
namespace {

std::size_t choicesOf(const Type& type) {
    return type.kind == Type::Variant ? type.members.size() : type.enumerators.size();
}

}  // namespace

Json::Value Examples::one(const Type& type) {
    m_Flags = 0;
    return make(type);
}

std::vector<Json::Value> Examples::enough(const Type& type) {
    std::vector<Json::Value> values;
    // With three flags, the rounds give true false true, then false true true, then all false. 3
    // >> 0 and 3 >> 1 are nonzero and continue the loop; 3 >> 2 is 0 and ends it.
    do {
        values.push_back(one(type));
        ++m_Round;
    } while (!isCovered(type) || (m_Round < 32 && m_Flags >> (m_Round - 1) != 0));  // ends with a round of false
    m_Round = 0;
    return values;
}

Json::Value Examples::make(const Type& type) {
    // Returns a number that fits the type, but not a narrower one.
    const auto wide = [&] {
        // For 8 bits, quarter is 64 and the result is 64 to 127. Negated, that fits a signed byte;
        // with the top bit added, it becomes 192 to 255. The type needs at least 2 bits.
        const Json::UInt64 quarter = Json::UInt64{1} << (type.bits - 2);
        return quarter + ++m_Count % quarter;
    };
    Json::Value value;
    switch (type.kind) {
        case Type::Bool:
            return (++m_Flags >> m_Round % 32 & 1) != 0;  // round by round, the n-th flag spells n in binary
        case Type::Signed:
            return -static_cast<Json::Int64>(wide());
        case Type::Unsigned:
            return Json::UInt64{1} << (type.bits - 1) | wide();
        case Type::Real:
            return ++m_Count % 1000000 + (type.bits == 32 ? 0.25 : 0.1);  // a float can't hold 0.1 exactly
        case Type::String:
            return "Straße " + std::to_string(++m_Count);
        case Type::Enumeration:
            return type.enumerators[nextChoice(type)];
        case Type::List:
            value.append(make(*type.members[0].type));
            value.append(make(*type.members[0].type));
            break;
        case Type::Map:
            // A map becomes an array of two [key, value] pairs.
            for (const int pair : {0, 1}) {
                value[pair].append(make(*type.members[0].type));
                value[pair].append(make(*type.members[1].type));
            }
            break;
        case Type::Record:
            for (const Member& member : type.members) {
                value[member.name] = make(*member.type);
            }
            break;
        case Type::Variant:
            const Member& alternative = type.members[nextChoice(type)];
            value[alternative.name] = make(*alternative.type);
            break;
    }
    return value;
}

// Starts with the second choice, because the first is a member's default.
std::size_t Examples::nextChoice(const Type& type) {
    return ++m_Choices[&type] % choicesOf(type);
}

// A type without choices compares 0 >= 0, so only its members matter. The counters belong to the
// Type object's address and outlast a call to enough.
bool Examples::isCovered(const Type& type) {
    return m_Choices[&type] >= choicesOf(type) &&
           std::all_of(type.members.begin(), type.members.end(),
                       [this](const Member& member) { return isCovered(*member.type); });
}

}  // namespace sample
