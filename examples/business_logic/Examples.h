#pragma once

#include "Protocol.h"

#include <map>
#include <vector>

namespace sample {

/// Makes values in which a mistake shows: numbers and texts differ from each other and from what a member starts with,
/// numbers need the whole width of their type, and lists and maps have two elements. The same calls give the same
/// values.
///
/// For one thread at a time.
class Examples {
public:
    /// The next value. Each enumeration and each variant goes on where it was.
    Json::Value one(const Type& type);

    /// One value or more: so many that this object has given every enumerator and every alternative that the type can
    /// hold, and that each of its flags has been true, and different from each of the others.
    std::vector<Json::Value> enough(const Type& type);

private:
    Json::Value make(const Type& type);
    std::size_t nextChoice(const Type& type);
    bool isCovered(const Type& type);

    std::uint32_t m_Count = 0;                     // of numbers and texts so far
    std::map<const Type*, std::size_t> m_Choices;  // how often each enumeration and variant has been made
    std::uint32_t m_Flags = 0;                     // in the value that is being made
    std::uint32_t m_Round = 0;                     // how many values came before that one in `enough`
};

}  // namespace sample
