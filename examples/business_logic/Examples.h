#pragma once

#include "Protocol.h"

#include <map>
#include <vector>

namespace sample {

/// Generates example values that expose mistakes: numbers and strings differ from each other and from the defaults,
/// numbers need the full width of their type, and lists and maps have two elements. The same sequence of calls always
/// returns the same values.
///
/// Not thread-safe.
class Examples {
public:
    /// Returns the next value. Each enumeration and variant continues with its next enumerator or alternative.
    Json::Value one(const Type& type);

    /// Returns at least one value, and as many as it takes for this object to have produced every enumerator and
    /// alternative that the type can hold, and for each bool to be true, to be false, and to differ from every other
    /// bool.
    std::vector<Json::Value> enough(const Type& type);

private:
    Json::Value make(const Type& type);
    std::size_t nextChoice(const Type& type);
    bool isCovered(const Type& type);

    std::uint32_t m_Count = 0;                     // numbers and strings generated so far
    std::map<const Type*, std::size_t> m_Choices;  // how often each enumeration and variant was generated
    std::uint32_t m_Flags = 0;                     // bools so far in the current value
    std::uint32_t m_Round = 0;                     // index of the current value in `enough`
};

}  // namespace sample
