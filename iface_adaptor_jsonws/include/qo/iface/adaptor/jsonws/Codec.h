#pragma once

#include <qo/iface/Members.h>

#include <boost/variant/variant_fwd.hpp>  // the rest comes with the records that have variants
#include <json/value.h>

#include <cstddef>
#include <cstdint>
#include <iterator>
#include <map>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

namespace qo::iface::adaptor::jsonws {

// How the values of the interfaces look in JSON, and back. A record is an object with a member for each of its own, an
// enumeration the name of its enumerator, a list an array, a map an array of [key, value] pairs, a variant an object
// with the one member that names the alternative. Both functions may be called from any thread and never throw for a
// value.

/// Writes a value. A record's members are added to an object that is there already; a record without members leaves the
/// target alone. An enumeration's number without a name is written as "".
template <class T>
bool toJson(Json::Value& target, const T& value);

/// Reads a value; false when anything is missing, of another kind or out of range. The target is then partly filled.
template <class T>
bool fromJson(const Json::Value& source, T& target);

namespace detail {

// What doesn't depend on a record's type stands here once, in the source file.

void write(Json::Value& target, bool value);
void write(Json::Value& target, std::int32_t value);
void write(Json::Value& target, std::uint32_t value);
void write(Json::Value& target, std::int64_t value);
void write(Json::Value& target, std::uint64_t value);
void write(Json::Value& target, double value);
void write(Json::Value& target, const std::string& value);
void write(Json::Value& target, const std::vector<std::uint8_t>& value);
void write(Json::Value& target, const Enumerator* table, std::size_t size, std::int32_t number);
inline void write(Json::Value& target, std::uint8_t value) {
    write(target, std::int32_t{value});
}
inline void write(Json::Value& target, std::int16_t value) {
    write(target, std::int32_t{value});
}
inline void write(Json::Value& target, std::uint16_t value) {
    write(target, std::int32_t{value});
}
inline void write(Json::Value& target, float value) {
    write(target, double{value});
}

bool read(const Json::Value& source, bool& target);
bool read(const Json::Value& source, std::uint8_t& target);
bool read(const Json::Value& source, std::int16_t& target);
bool read(const Json::Value& source, std::uint16_t& target);
bool read(const Json::Value& source, std::int32_t& target);
bool read(const Json::Value& source, std::uint32_t& target);
bool read(const Json::Value& source, std::int64_t& target);
bool read(const Json::Value& source, std::uint64_t& target);
bool read(const Json::Value& source, float& target);
bool read(const Json::Value& source, double& target);
bool read(const Json::Value& source, std::string& target);
bool read(const Json::Value& source, std::vector<std::uint8_t>& target);
/// The enumerator of the table that the source names, or null.
const Enumerator* read(const Json::Value& source, const Enumerator* table, std::size_t size);

/// The member of an object, made when it isn't there. The name has to stay, as all names in the generated tables do.
Json::Value& makeMember(Json::Value& object, const char* name);
/// The member of an object, or a null value.
const Json::Value& findMember(const Json::Value& object, const char* name);

template <class T>
struct Shape {
    static constexpr bool isList = false;
    static constexpr bool isMap = false;
    static constexpr bool isVariant = false;
};
template <class T>
struct Shape<std::vector<T>> : Shape<void> {
    static constexpr bool isList = true;
};
template <class Key, class T>
struct Shape<std::map<Key, T>> : Shape<void> {
    static constexpr bool isMap = true;
};
template <class... Alternative>
struct Shape<boost::variant<Alternative...>> : Shape<void> {
    static constexpr bool isVariant = true;
};

template <class T>
constexpr bool isBasic =
    std::is_arithmetic_v<T> || std::is_same_v<T, std::string> || std::is_same_v<T, std::vector<std::uint8_t>>;

template <class List>
bool writeList(Json::Value& target, const List& list) {
    Json::Value array(Json::arrayValue);
    for (const typename List::value_type& element : list) {
        if (!toJson(array.append(Json::Value()), element)) {
            return false;
        }
    }
    target = std::move(array);
    return true;
}

template <class T>
bool readList(const Json::Value& source, std::vector<T>& target) {
    target.clear();
    if (!source.isArray()) {
        return false;
    }
    for (const Json::Value& item : source) {
        T element{};
        if (!fromJson(item, element)) {
            return false;
        }
        target.push_back(std::move(element));
    }
    return true;
}

template <class Map>
bool writeMap(Json::Value& target, const Map& map) {
    Json::Value array(Json::arrayValue);
    for (const auto& [key, value] : map) {
        Json::Value& pair = array.append(Json::Value(Json::arrayValue));
        if (!toJson(pair.append(Json::Value()), key) || !toJson(pair.append(Json::Value()), value)) {
            return false;
        }
    }
    target = std::move(array);
    return true;
}

/// The first of several pairs with the same key counts.
template <class Key, class T>
bool readMap(const Json::Value& source, std::map<Key, T>& target) {
    target.clear();
    if (!source.isArray()) {
        return false;
    }
    for (const Json::Value& pair : source) {
        Key key{};
        T value{};
        if (!pair.isArray() || pair.size() != 2 || !fromJson(pair[0U], key) || !fromJson(pair[1U], value)) {
            return false;
        }
        target.emplace(std::move(key), std::move(value));
    }
    return true;
}

struct AlternativeWriter {
    using result_type = bool;

    template <class T>
    bool operator()(const T& alternative) const {
        return toJson(target, alternative);
    }

    Json::Value& target;
};

template <class Variant>
bool writeVariant(Json::Value& target, const Variant& variant) {
    target = Json::Value(Json::objectValue);
    Json::Value& content = makeMember(target, Alternatives<Variant>::names[variant.which()]);
    const AlternativeWriter writer{content};
    return variant.apply_visitor(writer);
}

/// The first alternative that is there decides, whether it can be read or not.
template <class... Alternative>
bool readVariant(const Json::Value& source, boost::variant<Alternative...>& target) {
    if (!source.isObject()) {
        return false;
    }
    const char* const* name = Alternatives<boost::variant<Alternative...>>::names;
    bool isRead = false;
    const auto decides = [&](auto value) {
        const Json::Value& content = findMember(source, *name++);
        if (content.isNull()) {
            return false;
        }
        isRead = fromJson(content, value);
        if (isRead) {
            target = std::move(value);
        }
        return true;
    };
    (void)(decides(Alternative{}) || ...);
    return isRead;
}

template <class Record>
bool writeRecord(Json::Value& target, const Record& record) {
    return Members<Record>::with(record, [&target](auto... member) {
        return sizeof...(member) == 0 || ((target.isNull() || target.isObject()) &&
                                          (toJson(makeMember(target, member.name), member.value) && ...));
    });
}

template <class Record>
bool readRecord(const Json::Value& source, Record& record) {
    return Members<Record>::with(record, [&source](auto... member) {
        return (source.isObject() || (sizeof...(member) == 0 && source.isNull())) &&
               (fromJson(findMember(source, member.name), member.value) && ...);
    });
}

}  // namespace detail

template <class T>
bool toJson(Json::Value& target, const T& value) {
    if constexpr (detail::isBasic<T>) {
        detail::write(target, value);
        return true;
    } else if constexpr (std::is_enum_v<T>) {
        detail::write(target, Enumerators<T>::table, std::size(Enumerators<T>::table),
                      static_cast<std::int32_t>(value));
        return true;
    } else if constexpr (detail::Shape<T>::isList) {
        return detail::writeList(target, value);
    } else if constexpr (detail::Shape<T>::isMap) {
        return detail::writeMap(target, value);
    } else if constexpr (detail::Shape<T>::isVariant) {
        return detail::writeVariant(target, value);
    } else {
        return detail::writeRecord(target, value);
    }
}

template <class T>
bool fromJson(const Json::Value& source, T& target) {
    if constexpr (detail::isBasic<T>) {
        return detail::read(source, target);
    } else if constexpr (std::is_enum_v<T>) {
        const Enumerator* enumerator = detail::read(source, Enumerators<T>::table, std::size(Enumerators<T>::table));
        if (enumerator != nullptr) {
            target = static_cast<T>(enumerator->number());
        }
        return enumerator != nullptr;
    } else if constexpr (detail::Shape<T>::isList) {
        return detail::readList(source, target);
    } else if constexpr (detail::Shape<T>::isMap) {
        return detail::readMap(source, target);
    } else if constexpr (detail::Shape<T>::isVariant) {
        return detail::readVariant(source, target);
    } else {
        return detail::readRecord(source, target);
    }
}

}  // namespace qo::iface::adaptor::jsonws
