#pragma once

#include <qo/iface/Shape.h>
#include <qo/iface/adaptor/jsonws/JsonText.h>
#include <qo/iface/adaptor/jsonws/JsonView.h>

#include <cstddef>

// Writes the values of the interfaces as JSON, and reads them. All functions may be called from any thread.
//
// A record is an object with all its members, or null when it has none. An enumeration is the name of its enumerator, a
// list an array, a map an array of [key, value] pairs, a variant an object with one member that names the alternative.
namespace qo::iface::adaptor::jsonws {

/// Writes an enumeration's number that has no name as "", and NaN and the infinities as null. Peers refuse those.
JsonText toJson(const Shape& shape, const void* value);

/// False when anything is missing, of another kind or out of range; the target may then be partly filled. Members that
/// a record doesn't have are ignored.
///
/// Adds the heap memory of the target's strings, lists and maps to `memory`; it can be ten times the text's size.
bool fromJson(JsonView source, const Shape& shape, void* target, std::size_t& memory);

inline bool fromJson(JsonView source, const Shape& shape, void* target) {
    std::size_t memory = 0;
    return fromJson(source, shape, target, memory);
}

template <class T>
JsonText toJson(const T& value) {
    return toJson(shapeOf<T>(), &value);
}

template <class T>
bool fromJson(JsonView source, T& target) {
    return fromJson(source, shapeOf<T>(), &target);
}

}  // namespace qo::iface::adaptor::jsonws
