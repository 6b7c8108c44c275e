#pragma once

#include <qo/iface/Members.h>

#include <Protocol.h>
#include <boost/variant.hpp>
#include <json/value.h>

#include <cstdint>
#include <iterator>
#include <map>
#include <string>
#include <type_traits>
#include <vector>

// Lets the test handle values of any type of the SDK without the library's codec: `mirror<T>` compares T with a type of
// the protocol, and turns its values into JSON and back. Nothing here has a state; all may be used from any thread.
namespace walk {

/// One line for each place where two things differ.
using Differences = std::vector<std::string>;

class Mirror {
public:
    /// Tells where the C++ type differs from the protocol's: in kinds and widths, or in the names and the order of
    /// members, enumerators and alternatives.
    virtual void compare(const sample::Type& type, const std::string& place, Differences& differences) const = 0;

    /// Makes a value as it starts, which has to be given to `destroy`.
    virtual void* create() const = 0;
    virtual void destroy(void* value) const = 0;

    virtual Json::Value show(const void* value) const = 0;

    /// Fills a new value. `json` has to be of a type that `compare` found nothing in.
    virtual void fill(void* value, const Json::Value& json) const = 0;

protected:
    ~Mirror() = default;
};

/// A member, parameter or alternative.
struct Field {
    const char* name;
    const Mirror* mirror;   // a constant
    void* value = nullptr;  // where there is one; its owner outlives the field
};
using Fields = std::vector<Field>;

/// The same for a record, or the parameters of a function.
void compare(const Fields& fields, const sample::Type& type, const std::string& place, Differences& differences);
Json::Value show(const Fields& fields);
void fill(const Fields& fields, const Json::Value& json);

/// Tells which names only one side has, or else where their order differs. True when the two are equal.
bool compareNames(const std::vector<std::string>& defined, const std::vector<std::string>& described,
                  const std::string& place, Differences& differences);

namespace detail {

// All that doesn't depend on a type stands in the source file: what is here is compiled for a thousand of them.

struct Enumeration {
    const qo::iface::Enumerator* begin;
    const qo::iface::Enumerator* end;

    void compare(const sample::Type& type, const std::string& place, Differences& differences) const;
    Json::Value show(std::int32_t number) const;
    std::int32_t number(const Json::Value& json) const;
};

void compareBasic(sample::Type::Kind kind, int bits, const sample::Type& type, const std::string& place,
                  Differences& differences);
void compareParts(sample::Type::Kind kind, const Fields& parts, const sample::Type& type, const std::string& place,
                  Differences& differences);

template <class T>
class Creator : public Mirror {
    void* create() const override { return new T(); }
    void destroy(void* value) const override { delete static_cast<T*>(value); }
};

template <class T, class = void>
class MirrorOf;

}  // namespace detail

template <class T>
inline constexpr detail::MirrorOf<T> mirror{};

namespace detail {

/// A record.
template <class T, class>
class MirrorOf final : public Creator<T> {
public:
    void compare(const sample::Type& type, const std::string& place, Differences& differences) const override {
        T record;
        walk::compare(fieldsOf(&record), type, place, differences);
    }
    Json::Value show(const void* value) const override { return walk::show(fieldsOf(const_cast<void*>(value))); }
    void fill(void* value, const Json::Value& json) const override { walk::fill(fieldsOf(value), json); }

private:
    static Fields fieldsOf(void* record) {
        return qo::iface::Members<T>::with(*static_cast<T*>(record), [](auto... member) {
            return Fields{Field{member.name, &mirror<std::decay_t<decltype(member.value)>>, &member.value}...};
        });
    }
};

template <class T>
class MirrorOf<T, std::enable_if_t<std::is_arithmetic_v<T> || std::is_same_v<T, std::string>>> final
    : public Creator<T> {
public:
    void compare(const sample::Type& type, const std::string& place, Differences& differences) const override {
        const auto kind = std::is_same_v<T, std::string> ? sample::Type::String
                          : std::is_same_v<T, bool>      ? sample::Type::Bool
                          : std::is_floating_point_v<T>  ? sample::Type::Real
                          : std::is_signed_v<T>          ? sample::Type::Signed
                                                         : sample::Type::Unsigned;
        compareBasic(kind, isNumber ? 8 * sizeof(T) : 0, type, place, differences);
    }
    Json::Value show(const void* value) const override { return Wide(*static_cast<const T*>(value)); }
    void fill(void* value, const Json::Value& json) const override {
        *static_cast<T*>(value) = static_cast<T>(json.as<Wide>());
    }

private:
    static constexpr bool isNumber = std::is_arithmetic_v<T> && !std::is_same_v<T, bool>;
    using Wide = std::conditional_t<isNumber && std::is_integral_v<T>,
                                    std::conditional_t<std::is_signed_v<T>, Json::Int64, Json::UInt64>, T>;
};

template <class T>
class MirrorOf<T, std::enable_if_t<std::is_enum_v<T>>> final : public Creator<T> {
public:
    void compare(const sample::Type& type, const std::string& place, Differences& differences) const override {
        enumeration.compare(type, place, differences);
    }
    Json::Value show(const void* value) const override {
        return enumeration.show(static_cast<std::int32_t>(*static_cast<const T*>(value)));
    }
    void fill(void* value, const Json::Value& json) const override {
        *static_cast<T*>(value) = static_cast<T>(enumeration.number(json));
    }

private:
    static constexpr Enumeration enumeration{std::begin(qo::iface::Enumerators<T>::table),
                                             std::end(qo::iface::Enumerators<T>::table)};
};

template <class T>
class MirrorOf<std::vector<T>> final : public Creator<std::vector<T>> {
public:
    void compare(const sample::Type& type, const std::string& place, Differences& differences) const override {
        compareParts(sample::Type::List, {{"element", &mirror<T>}}, type, place, differences);
    }
    Json::Value show(const void* value) const override {
        const auto& list = *static_cast<const std::vector<T>*>(value);
        Json::Value json(Json::arrayValue);
        for (std::size_t index = 0; index < list.size(); ++index) {
            const T& element = list[index];
            json.append(mirror<T>.show(&element));
        }
        return json;
    }
    void fill(void* value, const Json::Value& json) const override {
        std::vector<T> list(json.size());
        for (Json::ArrayIndex index = 0; index < json.size(); ++index) {
            if constexpr (std::is_same_v<T, bool>) {
                list[index] = json[index].asBool();
            } else {
                mirror<T>.fill(&list[index], json[index]);
            }
        }
        static_cast<std::vector<T>*>(value)->swap(list);
    }
};

template <class Key, class T>
class MirrorOf<std::map<Key, T>> final : public Creator<std::map<Key, T>> {
public:
    void compare(const sample::Type& type, const std::string& place, Differences& differences) const override {
        compareParts(sample::Type::Map, {{"key", &mirror<Key>}, {"value", &mirror<T>}}, type, place, differences);
    }
    Json::Value show(const void* value) const override {
        Json::Value json(Json::arrayValue);
        for (const auto& [key, mapped] : *static_cast<const std::map<Key, T>*>(value)) {
            Json::Value& pair = json.append({});
            pair.append(mirror<Key>.show(&key));
            pair.append(mirror<T>.show(&mapped));
        }
        return json;
    }
    void fill(void* value, const Json::Value& json) const override {
        for (const Json::Value& pair : json) {
            Key key{};
            mirror<Key>.fill(&key, pair[0]);
            mirror<T>.fill(&(*static_cast<std::map<Key, T>*>(value))[key], pair[1]);
        }
    }
};

template <class... T>
class MirrorOf<boost::variant<T...>> final : public Creator<boost::variant<T...>> {
public:
    void compare(const sample::Type& type, const std::string& place, Differences& differences) const override {
        const char* const* name = names;
        compareParts(sample::Type::Variant, {Field{*name++, &mirror<T>}...}, type, place, differences);
    }
    Json::Value show(const void* value) const override {
        const auto& variant = *static_cast<const Variant*>(value);
        Json::Value json;
        json[names[variant.which()]] = boost::apply_visitor(
            [](const auto& held) { return mirror<std::decay_t<decltype(held)>>.show(&held); }, variant);
        return json;
    }
    void fill(void* value, const Json::Value& json) const override {
        const char* const* name = names;
        (fillAs<T>(*static_cast<Variant*>(value), *name++, json), ...);
    }

private:
    using Variant = boost::variant<T...>;
    static constexpr const char* const* names = qo::iface::Alternatives<Variant>::names;

    template <class Alternative>
    static void fillAs(Variant& variant, const char* name, const Json::Value& json) {
        if (json.isMember(name)) {
            Alternative alternative{};
            mirror<Alternative>.fill(&alternative, json[name]);
            variant = std::move(alternative);
        }
    }
};

}  // namespace detail
}  // namespace walk
