#pragma once

#include <cstddef>
#include <new>
#include <type_traits>

namespace qo::comm {

/// Constructs and destroys a record in raw memory, for code that doesn't know its type. Get one from
/// recordType<Record>.
struct RecordType {
    std::size_t size;
    std::size_t alignment;
    void (*construct)(void* storage);
    void (*destroy)(void* record) noexcept;
};

namespace detail {

template <class Record>
void construct(void* storage) {
    ::new (storage) Record();
}

template <class Record>
void destroy(void* record) noexcept {
    static_cast<Record*>(record)->~Record();
}

inline void doNothing(void* /*record*/) noexcept {}

template <class Record>
constexpr RecordType makeRecordType() {
    // Most records are empty or hold only numbers. They share one function instead of having two each.
    RecordType type{sizeof(Record), alignof(Record), doNothing, doNothing};
    if constexpr (!std::is_empty_v<Record> || !std::is_trivial_v<Record>) {
        type.construct = construct<Record>;
    }
    if constexpr (!std::is_trivially_destructible_v<Record>) {
        type.destroy = destroy<Record>;
    }
    return type;
}

}  // namespace detail

template <class Record>
inline constexpr RecordType recordType = detail::makeRecordType<Record>();

/// One operation of an interface: its name and the types of its records.
struct OperationType {
    const char* name;
    const RecordType* argument;
    const RecordType* result;
    const RecordType* error;  // null if a refusal has no record
};

/// One attribute of an interface: its name and the record of its value.
struct AttributeType {
    const char* name;
    const RecordType* status;
};

/// The operations and attributes of an interface, in the order of its definition. Each interface has one such constant.
/// Don't copy the entries: they are identified by their address. Their index is also that of the adaptors' tables.
struct InterfaceType {
    const char* name;  // on the wire: "com.corvane.navigation.Lifecycle"
    const OperationType* operations;
    std::size_t operationCount;
    const AttributeType* attributes;
    std::size_t attributeCount;

    std::size_t indexOf(const OperationType& operation) const {
        return static_cast<std::size_t>(&operation - operations);
    }
    std::size_t indexOf(const AttributeType& attribute) const {
        return static_cast<std::size_t>(&attribute - attributes);
    }
};

}  // namespace qo::comm
