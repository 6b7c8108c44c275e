#pragma once

#include <qo/iface/Members.h>

#include <boost/variant/variant_fwd.hpp>  // the rest comes with the records that have variants

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

// Describes the types of the interfaces as constant data, so that one plain function can read or write all of them.
// shapeOf<T>() gives the description. That of a record is generated and compiled once; all others follow from the C++
// type. Everything here is constant and may be used from any thread.
namespace qo::iface {

struct Shape;

/// One member of a record.
class Field {
public:
    template <std::size_t Size>
    constexpr Field(const char (&name)[Size], std::size_t offset, const Shape& shape)
        : m_Name(name),
          m_Shape(&shape),
          m_Offset(static_cast<std::uint32_t>(offset)),
          m_Length(Size - 1) {}

    /// Marks a list for which a peer may send one element without the brackets.
    constexpr Field orOne() const {
        Field field = *this;
        field.m_TakesOne = true;
        return field;
    }

    constexpr std::string_view name() const { return {m_Name, m_Length}; }
    constexpr const Shape& shape() const { return *m_Shape; }
    constexpr bool takesOne() const { return m_TakesOne; }

    void* in(void* record) const { return static_cast<char*>(record) + m_Offset; }
    const void* in(const void* record) const { return static_cast<const char*>(record) + m_Offset; }

private:
    const char* m_Name;
    const Shape* m_Shape;
    std::uint32_t m_Offset;
    std::uint16_t m_Length;
    bool m_TakesOne = false;
};

/// A std::vector of anything but bool and std::uint8_t.
struct ListShape {
    struct Elements {
        const void* first;
        std::size_t count;
    };

    const Shape* element;
    std::size_t elementSize;
    Elements (*elements)(const void* list);
    void* (*reset)(void* list, std::size_t count);  // to that many default elements; gives the first
};

/// A std::map. The context is passed on to the callback.
struct MapShape {
    using Visit = void (*)(void* context, const void* key, const void* value);
    using Fill = bool (*)(void* context, void* key, void* value);

    const Shape* key;
    const Shape* value;
    std::size_t nodeSize;  // a key, its value and the links of the tree
    void (*forEach)(const void* map, Visit visit, void* context);
    void (*clear)(void* map);
    bool (*add)(void* map, Fill fill, void* context);  // false when fill is; a key that is there keeps its value
};

/// A boost::variant.
struct VariantShape {
    struct Held {
        std::size_t index;
        const void* value;
    };

    const char* const* names;
    const Shape* const* alternatives;
    Held (*held)(const void* variant);
    void* (*reset)(void* variant, std::size_t index);  // to the default value of that alternative; gives the value
};

/// One type. The kind tells which member of the union is set, if any.
struct Shape {
    enum class Kind : std::uint8_t {
        Bool,
        UInt8,
        UInt16,
        UInt32,
        UInt64,
        Int16,
        Int32,
        Int64,
        Float,
        Double,
        String,
        Bytes,  // std::vector<std::uint8_t>
        Bools,  // std::vector<bool>, whose elements have no address
        Enumeration,
        Record,
        List,
        Map,
        Variant,
    };

    static constexpr std::size_t MaxFields = 256;

    constexpr explicit Shape(Kind plain) : kind(plain), fields(nullptr) {}
    template <std::size_t Count>
    constexpr explicit Shape(const Field (&table)[Count]) : kind(Kind::Record),
                                                            count(Count),
                                                            fields(table) {
        static_assert(Count <= MaxFields);
    }
    template <std::size_t Count>
    constexpr explicit Shape(const Enumerator (&table)[Count])
        : kind(Kind::Enumeration),
          count(Count),
          enumerators(table) {}
    constexpr explicit Shape(const ListShape& access) : kind(Kind::List), list(&access) {}
    constexpr explicit Shape(const MapShape& access) : kind(Kind::Map), map(&access) {}
    constexpr Shape(const VariantShape& access, std::uint32_t alternatives)
        : kind(Kind::Variant),
          count(alternatives),
          variant(&access) {}

    Kind kind;
    std::uint32_t count = 0;  // of fields, enumerators or alternatives
    union {
        const Field* fields;            // in ascending byte order of their names
        const Enumerator* enumerators;  // the value is a std::int32_t
        const ListShape* list;
        const MapShape* map;
        const VariantShape* variant;
    };
};

/// Holds the shape of a type. For a record, the generated header declares it and QO_RECORD_SHAPE defines it.
template <class T, class = void>
struct Described {
    static const Shape shape;
};

template <class T>
constexpr const Shape& shapeOf() {
    return Described<T>::shape;
}

template <class Record>
struct Fields;

/// Defines the shape of a record that has members. Use it in namespace qo::iface, with the members sorted by name:
///
///     QO_RECORD_SHAPE(Place, QO_FIELD(latitude), QO_FIELD(longitude));
#define QO_RECORD_SHAPE(Type, ...)                      \
    template <>                                         \
    struct Fields<Type> {                               \
        using Record = Type;                            \
        static constexpr Field table[] = {__VA_ARGS__}; \
    };                                                  \
    template <>                                         \
    const Shape Described<Type>::shape(Fields<Type>::table)
#define QO_FIELD(name) Field(#name, offsetof(Record, name), shapeOf<decltype(Record::name)>())

// ---- The shapes that follow from the C++ type

template <Shape::Kind kind>
struct PlainShape {
    static constexpr Shape shape{kind};
};

// clang-format off
template <> struct Described<bool> : PlainShape<Shape::Kind::Bool> {};
template <> struct Described<std::uint8_t> : PlainShape<Shape::Kind::UInt8> {};
template <> struct Described<std::uint16_t> : PlainShape<Shape::Kind::UInt16> {};
template <> struct Described<std::uint32_t> : PlainShape<Shape::Kind::UInt32> {};
template <> struct Described<std::uint64_t> : PlainShape<Shape::Kind::UInt64> {};
template <> struct Described<std::int16_t> : PlainShape<Shape::Kind::Int16> {};
template <> struct Described<std::int32_t> : PlainShape<Shape::Kind::Int32> {};
template <> struct Described<std::int64_t> : PlainShape<Shape::Kind::Int64> {};
template <> struct Described<float> : PlainShape<Shape::Kind::Float> {};
template <> struct Described<double> : PlainShape<Shape::Kind::Double> {};
template <> struct Described<std::string> : PlainShape<Shape::Kind::String> {};
template <> struct Described<std::vector<std::uint8_t>> : PlainShape<Shape::Kind::Bytes> {};
template <> struct Described<std::vector<bool>> : PlainShape<Shape::Kind::Bools> {};
// clang-format on

template <class Record>
struct Described<Record, std::enable_if_t<std::is_empty_v<Record>>> : PlainShape<Shape::Kind::Record> {};

template <class Enumeration>
struct Described<Enumeration, std::enable_if_t<std::is_enum_v<Enumeration>>> {
    static_assert(std::is_same_v<std::underlying_type_t<Enumeration>, std::int32_t>);
    static constexpr Shape shape{Enumerators<Enumeration>::table};
};

template <class T>
struct Described<std::vector<T>> {
    static ListShape::Elements elements(const void* list) {
        const auto& vector = *static_cast<const std::vector<T>*>(list);
        return {vector.data(), vector.size()};
    }
    static void* reset(void* list, std::size_t count) {
        // Unlike resize(), this needs no code that moves a T.
        std::vector<T> fresh(count);
        fresh.swap(*static_cast<std::vector<T>*>(list));
        return static_cast<std::vector<T>*>(list)->data();
    }

    static constexpr ListShape access{&shapeOf<T>(), sizeof(T), elements, reset};
    static constexpr Shape shape{access};
};

template <class Key, class T>
struct Described<std::map<Key, T>> {
    static void forEach(const void* map, MapShape::Visit visit, void* context) {
        for (const auto& [key, value] : *static_cast<const std::map<Key, T>*>(map)) {
            visit(context, &key, &value);
        }
    }
    static void clear(void* map) { static_cast<std::map<Key, T>*>(map)->clear(); }
    static bool add(void* map, MapShape::Fill fill, void* context) {
        Key key{};
        T value{};
        if (!fill(context, &key, &value)) {
            return false;
        }
        static_cast<std::map<Key, T>*>(map)->emplace(std::move(key), std::move(value));
        return true;
    }

    static constexpr std::size_t nodeSize = sizeof(std::pair<Key, T>) + 4 * sizeof(void*);
    static constexpr MapShape access{&shapeOf<Key>(), &shapeOf<T>(), nodeSize, forEach, clear, add};
    static constexpr Shape shape{access};
};

template <class... Alternative>
struct Described<boost::variant<Alternative...>> {
    using Variant = boost::variant<Alternative...>;

    struct AddressOf {
        using result_type = const void*;

        template <class T>
        const void* operator()(const T& value) const {
            return &value;
        }
    };

    static VariantShape::Held held(const void* variant) {
        const auto& typed = *static_cast<const Variant*>(variant);
        const AddressOf addressOf;
        return {static_cast<std::size_t>(typed.which()), typed.apply_visitor(addressOf)};
    }
    static void* reset(void* variant, std::size_t index) {
        std::size_t position = 0;
        ((position++ == index ? void(*static_cast<Variant*>(variant) = Variant(Alternative{})) : void()), ...);
        return const_cast<void*>(held(variant).value);
    }

    static constexpr const Shape* alternatives[] = {&shapeOf<Alternative>()...};
    static constexpr VariantShape access{Alternatives<Variant>::names, alternatives, held, reset};
    static constexpr Shape shape{access, sizeof...(Alternative)};
};

}  // namespace qo::iface
