#include <qo/base/config/Value.h>
#include <qo/base/strings/Text.h>

#include <algorithm>
#include <cerrno>
#include <clocale>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <mutex>
#include <optional>
#include <ostream>
#include <utility>

namespace qo::base::config {

struct Value::Elements {
    std::mutex mutex;  // guards the texts, which only grow
    std::vector<std::string> texts;
};

namespace {

// `convert` is std::strtoll or std::strtoull. Nothing if the text doesn't begin with a number or it is too large.
template <typename Convert>
auto toNumber(const std::string& text, int base, Convert convert)
    -> std::optional<decltype(convert("", nullptr, base))> {
    char* end = nullptr;
    errno = 0;
    const auto number = convert(text.c_str(), &end, base);
    if (end == text.c_str() || errno == ERANGE) {
        return std::nullopt;
    }
    return number;
}

template <typename Narrow, typename Wide>
Narrow narrow(Wide number, Narrow defaultValue) {
    const auto narrowed = static_cast<Narrow>(number);
    return narrowed == number ? narrowed : defaultValue;
}

std::uint32_t toUInt(const std::string& text, int base, std::uint32_t defaultValue) {
    constexpr long long greatest = std::numeric_limits<std::uint32_t>::max();
    const auto number = toNumber(text, base, std::strtoll);
    return number && *number >= -greatest && *number <= greatest ? static_cast<std::uint32_t>(*number) : defaultValue;
}

}  // namespace

Value::Value(std::vector<std::string> elements) : m_Elements(std::make_shared<Elements>()) {
    m_Elements->texts = std::move(elements);
}

void Value::append(std::string text) {
    const std::lock_guard lock(m_Elements->mutex);
    m_Elements->texts.push_back(std::move(text));
}

std::size_t Value::getCount() const {
    if (!m_Elements) {
        return 0;
    }
    const std::lock_guard lock(m_Elements->mutex);
    return m_Elements->texts.size();
}

Value::const_iterator Value::begin() const {
    return {*this, 0};
}

Value::const_iterator Value::end() const {
    return {*this, getCount()};
}

std::string Value::getString(std::size_t index, std::string_view defaultValue) const {
    if (index >= getCount()) {
        return std::string(defaultValue);
    }
    const std::lock_guard lock(m_Elements->mutex);
    return m_Elements->texts[index];
}

bool Value::getBool(std::size_t index, bool defaultValue) const {
    const std::string word = strings::toLower(getString(index));
    if (word == "true" || word == "on" || word == "yes") {
        return true;
    }
    if (word == "false" || word == "off" || word == "no") {
        return false;
    }
    return getUInt(index, defaultValue ? 1 : 0) != 0;
}

std::int16_t Value::getInt16(std::size_t index, std::int16_t defaultValue) const {
    return narrow(getInt64(index, defaultValue), defaultValue);
}

std::uint16_t Value::getUInt16(std::size_t index, std::uint16_t defaultValue) const {
    return narrow(getInt64(index, defaultValue), defaultValue);
}

std::int32_t Value::getInt(std::size_t index, std::int32_t defaultValue) const {
    return narrow(getInt64(index, defaultValue), defaultValue);
}

std::uint32_t Value::getUInt(std::size_t index, std::uint32_t defaultValue) const {
    return toUInt(getString(index), 10, defaultValue);
}

std::int64_t Value::getInt64(std::size_t index, std::int64_t defaultValue) const {
    return toNumber(getString(index), 10, std::strtoll).value_or(defaultValue);
}

std::uint64_t Value::getUInt64(std::size_t index, std::uint64_t defaultValue) const {
    return toNumber(getString(index), 10, std::strtoull).value_or(defaultValue);
}

void* Value::getPointer(std::size_t index, void* defaultValue) const {
    const auto address = reinterpret_cast<std::uintptr_t>(defaultValue);
    return reinterpret_cast<void*>(narrow(getUInt64(index, address), address));
}

std::uint32_t Value::getHex(std::size_t index, std::uint32_t defaultValue) const {
    return toUInt(getString(index), 16, defaultValue);
}

std::uint64_t Value::getHex64(std::size_t index, std::uint64_t defaultValue) const {
    return toNumber(getString(index), 16, std::strtoull).value_or(defaultValue);
}

float Value::getFloat(std::size_t index, float defaultValue) const {
    const double number = getDouble(index, defaultValue);
    return std::abs(number) <= std::numeric_limits<float>::max() ? static_cast<float>(number) : defaultValue;
}

double Value::getDouble(std::size_t index, double defaultValue) const {
    static const locale_t classic = newlocale(LC_ALL_MASK, "C", nullptr);
    const std::string text = getString(index);
    char* end = nullptr;
    const double number = strtod_l(text.c_str(), &end, classic);
    return end == text.c_str() ? defaultValue : number;
}

Color Value::getColor(std::size_t index, Color defaultValue) const {
    constexpr std::uint16_t invalid = 256;
    const Value pieces = split({" ", "", true}, index);
    const std::uint16_t red = pieces.getUInt16(0, invalid);
    const std::uint16_t green = pieces.getUInt16(1, invalid);
    const std::uint16_t blue = pieces.getUInt16(2, invalid);
    const std::uint16_t alpha = pieces.getCount() == 3 ? 255 : pieces.getUInt16(3, invalid);
    if (pieces.getCount() > 4 || std::max({red, green, blue, alpha}) >= invalid) {
        return defaultValue;
    }
    return {static_cast<std::uint8_t>(red), static_cast<std::uint8_t>(green), static_cast<std::uint8_t>(blue),
            static_cast<std::uint8_t>(alpha)};
}

Value Value::split(const Splitter& splitter, std::size_t index) const {
    if (index >= getCount()) {
        return m_Elements ? Value(std::vector<std::string>()) : Value();
    }
    const auto emptyPieces = splitter.skipEmpty ? strings::EmptyPieces::skip : strings::EmptyPieces::keep;
    return Value(strings::split(getString(index), splitter.separator, emptyPieces, splitter.trimCharacters));
}

Value Value::split(std::string separator, std::string trimCharacters, std::size_t index) const {
    return split({std::move(separator), std::move(trimCharacters)}, index);
}

std::string Value::toString() const {
    if (!m_Elements) {
        return {};
    }
    std::string text = "{";
    for (const std::string& element : *this) {
        text.append(text.size() > 1 ? ",\"" : "\"").append(element).append("\"");
    }
    return text.append("}");
}

void Value::writeTo(std::ostream& stream, std::string_view key) const {
    const char* sign = "=";
    for (const std::string& element : *this) {
        stream << key << std::exchange(sign, "+=") << element << '\n';
    }
}

}  // namespace qo::base::config
