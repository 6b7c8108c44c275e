#pragma once

#include <cstddef>
#include <cstdint>
#include <iosfwd>
#include <iterator>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace qo::base::config {

struct Color {
    std::uint8_t red = 0;
    std::uint8_t green = 0;
    std::uint8_t blue = 0;
    std::uint8_t alpha = 255;
};

/// The arguments of strings::split().
struct Splitter {
    std::string separator;
    std::string trimCharacters{};
    bool skipEmpty = false;
};

/// A handle to the value of one key: a list of texts, most often of one. No getter fails: each returns its default if
/// the element is missing, can't be converted or is out of range.
///
/// Sees what Section::append() adds later, and keeps its texts when Section::set() replaces the key. Thread-safe.
class Value {
public:
    class const_iterator;
    using value_type = std::string;

    Value() = default;  // behaves like an empty list, except in toString()
    explicit Value(std::vector<std::string> elements);

    bool isEmpty() const { return getCount() == 0; }
    std::size_t getCount() const;

    /// Iterators are valid as long as this handle.
    const_iterator begin() const;
    const_iterator end() const;

    std::string getString(std::size_t index, std::string_view defaultValue = {}) const;
    std::string getFirst() const { return getString(0); }

    /// "true", "on", "yes" and "false", "off", "no" in any case, or a number, which is true unless it is 0.
    bool getBool(std::size_t index, bool defaultValue) const;

    /// The number that the element begins with: "8080x" is 8080. An unsigned getter takes -1 as its greatest value.
    std::int16_t getInt16(std::size_t index, std::int16_t defaultValue) const;
    std::uint16_t getUInt16(std::size_t index, std::uint16_t defaultValue) const;  // here -1 gives the default
    std::int32_t getInt(std::size_t index, std::int32_t defaultValue) const;
    std::uint32_t getUInt(std::size_t index, std::uint32_t defaultValue) const;
    std::int64_t getInt64(std::size_t index, std::int64_t defaultValue) const;
    std::uint64_t getUInt64(std::size_t index, std::uint64_t defaultValue) const;
    void* getPointer(std::size_t index, void* defaultValue) const;  // decimal

    /// With or without "0x".
    std::uint32_t getHex(std::size_t index, std::uint32_t defaultValue) const;
    std::uint64_t getHex64(std::size_t index, std::uint64_t defaultValue) const;

    /// With a point as the decimal separator, whatever the locale.
    float getFloat(std::size_t index, float defaultValue) const;
    double getDouble(std::size_t index, double defaultValue) const;

    /// "red green blue" or "red green blue alpha", each from 0 to 255.
    Color getColor(std::size_t index, Color defaultValue) const;

    /// A new value of one element, or of its pieces; an empty one if the element is missing.
    Value getElement(std::size_t index) const { return split(Splitter(), index); }
    Value split(const Splitter& splitter, std::size_t index) const;
    Value split(std::string separator, std::string trimCharacters, std::size_t index) const;

    /// {"first","second"}, for the log. An empty text for a default-constructed handle.
    std::string toString() const;

    /// Writes the lines "key=first" and "key+=second".
    void writeTo(std::ostream& stream, std::string_view key) const;

private:
    friend class Section;
    struct Elements;

    void append(std::string text);

    std::shared_ptr<Elements> m_Elements;
};

/// Yields copies of the texts, so that the list may grow meanwhile.
class Value::const_iterator {
public:
    using iterator_category = std::input_iterator_tag;
    using value_type = std::string;
    using difference_type = std::ptrdiff_t;
    using pointer = void;
    using reference = std::string;

    const_iterator(const Value& value, std::size_t index) : m_Value(&value), m_Index(index) {}

    std::string operator*() const { return m_Value->getString(m_Index); }
    const_iterator& operator++() {
        ++m_Index;
        return *this;
    }
    bool operator==(const const_iterator& other) const { return m_Index == other.m_Index; }
    bool operator!=(const const_iterator& other) const { return m_Index != other.m_Index; }

private:
    const Value* m_Value;
    std::size_t m_Index;
};

}  // namespace qo::base::config
