#pragma once

#include <qo/iface/adaptor/jsonws/JsonText.h>

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <limits>
#include <optional>
#include <string>
#include <string_view>

namespace qo::iface::adaptor::jsonws {

class JsonWriter;

/// One value of a JsonDocument. It is a pointer: pass it by value, and don't keep it beyond the document's end; keep
/// text() instead. The default is null. May be used from any thread, and nothing throws for a value of another kind.
///
///     for (const JsonView item : args["list"]) {
///         const std::optional<std::uint32_t> id = item["id"].integer<std::uint32_t>();
///     }
class JsonView {
public:
    class Iterator;

    JsonView() = default;

    bool isNull() const { return kind() == Kind::Null; }
    bool isArray() const { return kind() == Kind::Array; }
    bool isObject() const { return kind() == Kind::Object; }

    // Each of these gives nothing for a value of another kind.

    std::optional<bool> boolean() const { return kind() == Kind::Bool ? std::optional(payload() != 0) : std::nullopt; }

    /// A number in the range of the type that has no fraction; 7.0 is one.
    template <class Integer>
    std::optional<Integer> integer() const;

    /// Any number. One that is too large for a float gives nothing there.
    std::optional<double> real() const;
    std::optional<float> singleReal() const;

    std::optional<std::string_view> string() const {
        return kind() == Kind::String ? std::optional(std::string_view(wide<const char*>(), payload())) : std::nullopt;
    }

    /// The elements of an array. Any other value has none.
    std::size_t size() const { return isArray() ? payload() : 0; }
    Iterator begin() const;
    Iterator end() const;

    /// The member of an object, the last one of several with this name. Null when there is none, or no object. Takes
    /// time for each member of the object.
    JsonView operator[](std::string_view name) const;

    /// Calls visit(name, value) for the members of an object in the order of the text, also for repeated names.
    template <class Visit>
    void forEachMember(Visit visit) const;

    /// The value written anew.
    JsonText text() const;

    /// Whether the bytes of its strings and the number of its values, nested ones included, add up to more than `size`.
    bool isLargerThan(std::size_t size) const;

private:
    friend class JsonDocument;

    // A document is an array of words. A value begins with a word that has its kind in the low bits and a payload above
    // them. From Negative on, two more words follow: "wide".
    using Word = std::uint32_t;
    enum class Kind : Word {
        Null,
        Bool,      // payload: 0 or 1
        Small,     // payload: the number
        Negative,  // wide: std::int64_t
        Large,     // wide: std::uint64_t
        Real,      // wide: double
        String,    // payload: the length; wide: const char*
        Array,     // payload: the number of elements; wide: the Words up to the next value; the elements follow
        Object,    // the same, with a String in front of each value
    };
    static constexpr unsigned KindBits = 4;
    static constexpr Word MaxPayload = std::numeric_limits<Word>::max() >> KindBits;
    static constexpr std::size_t WideWords = 3;
    static constexpr Word NullWord = 0;

    explicit JsonView(const Word* word) : m_Word(word) {}

    Kind kind() const { return static_cast<Kind>(*m_Word & ((1U << KindBits) - 1)); }
    Word payload() const { return *m_Word >> KindBits; }
    template <class T>
    T wide() const {
        T value;
        std::memcpy(&value, m_Word + 1, sizeof(value));
        return value;
    }
    JsonView firstItem() const { return JsonView(m_Word + WideWords); }
    JsonView next() const {
        return JsonView(m_Word + (kind() < Kind::Negative ? 1 : kind() < Kind::Array ? WideWords : wide<Word>()));
    }

    std::optional<std::int64_t> negativeInteger() const;
    std::optional<std::uint64_t> otherInteger() const;
    void write(JsonWriter& writer) const;

    const Word* m_Word = &NullWord;
};

class JsonView::Iterator {
public:
    explicit Iterator(JsonView value) : m_Value(value) {}

    JsonView operator*() const { return m_Value; }
    Iterator& operator++() {
        m_Value = m_Value.next();
        return *this;
    }
    bool operator!=(Iterator other) const { return m_Value.m_Word != other.m_Value.m_Word; }

private:
    JsonView m_Value;
};

inline JsonView::Iterator JsonView::begin() const {
    return Iterator(isArray() ? firstItem() : *this);
}

inline JsonView::Iterator JsonView::end() const {
    return Iterator(isArray() ? next() : *this);
}

template <class Integer>
std::optional<Integer> JsonView::integer() const {
    using Limits = std::numeric_limits<Integer>;
    if (const auto number = kind() == Kind::Small ? std::optional<std::uint64_t>(payload()) : otherInteger()) {
        return *number <= std::uint64_t{Limits::max()} ? std::optional(static_cast<Integer>(*number)) : std::nullopt;
    }
    const auto number = negativeInteger();
    return number && *number >= std::int64_t{Limits::min()} ? std::optional(static_cast<Integer>(*number))
                                                            : std::nullopt;
}

template <class Visit>
void JsonView::forEachMember(Visit visit) const {
    if (!isObject()) {
        return;
    }
    const Word* const last = next().m_Word;
    for (JsonView name = firstItem(); name.m_Word != last;) {
        const JsonView value(name.m_Word + WideWords);
        visit(std::string_view(name.wide<const char*>(), name.payload()), value);
        name = value.next();
    }
}

}  // namespace qo::iface::adaptor::jsonws
