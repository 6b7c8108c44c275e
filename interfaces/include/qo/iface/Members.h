#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace qo::iface {

/// One member of a record, by name: what Members<Record>::with hands to its callable. Cheap to copy; it refers to the
/// record, which has to stay.
template <class T>
struct Member {
    const char* name;
    T& value;
};

template <class T>
constexpr Member<T> member(const char* name, T& value) {
    return {name, value};
}

/// The members of a record. The generated headers specialise it for every record:
///     Members<Record>::with(record, [](auto... member) { ... member.name ... member.value ... });
/// calls the callable once with all members in the order of their declaration, and returns what it returns.
template <class Record>
struct Members;

/// One enumerator: its number and the name by which it travels.
class Enumerator {
public:
    template <std::size_t Size>
    constexpr Enumerator(std::int32_t number, const char (&name)[Size])
        : m_Name(name),
          m_Length(Size - 1),
          m_Number(number) {}

    constexpr std::int32_t number() const { return m_Number; }
    constexpr std::string_view name() const { return {m_Name, m_Length}; }

private:
    const char* m_Name;
    std::uint32_t m_Length;
    std::int32_t m_Number;
};

/// The enumerators of an enumeration, in the order of their declaration: Enumerators<E>::table, specialised in the
/// generated headers.
template <class Enumeration>
struct Enumerators;

/// The names by which the alternatives of a variant travel, in their order: Alternatives<V>::names, specialised in the
/// generated headers.
template <class Variant>
struct Alternatives;

}  // namespace qo::iface
