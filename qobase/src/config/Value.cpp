#include <qo/base/config/Value.h>
#include <qo/base/strings/Text.h>

#include <cerrno>
#include <cstdlib>
#include <limits>
#include <optional>

namespace qo::base::config {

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

std::uint32_t toUInt(const std::string& text, int base, std::uint32_t defaultValue) {
    constexpr long long greatest = std::numeric_limits<std::uint32_t>::max();
    const auto number = toNumber(text, base, std::strtoll);
    return number && *number >= -greatest && *number <= greatest ? static_cast<std::uint32_t>(*number) : defaultValue;
}

}  // namespace

std::string Value::getString(std::size_t index, std::string_view defaultValue) const {
    return index < m_Elements.size() ? m_Elements[index] : std::string(defaultValue);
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

std::int32_t Value::getInt(std::size_t index, std::int32_t defaultValue) const {
    using Limits = std::numeric_limits<std::int32_t>;
    const auto number = toNumber(getString(index), 10, std::strtoll);
    return number && *number >= Limits::min() && *number <= Limits::max() ? static_cast<std::int32_t>(*number)
                                                                          : defaultValue;
}

std::uint32_t Value::getUInt(std::size_t index, std::uint32_t defaultValue) const {
    return toUInt(getString(index), 10, defaultValue);
}

std::uint16_t Value::getUInt16(std::size_t index, std::uint16_t defaultValue) const {
    const std::uint32_t number = getUInt(index, defaultValue);
    return number <= std::numeric_limits<std::uint16_t>::max() ? static_cast<std::uint16_t>(number) : defaultValue;
}

std::uint64_t Value::getUInt64(std::size_t index, std::uint64_t defaultValue) const {
    return toNumber(getString(index), 10, std::strtoull).value_or(defaultValue);
}

std::uint32_t Value::getHex(std::size_t index, std::uint32_t defaultValue) const {
    return toUInt(getString(index), 16, defaultValue);
}

std::string Value::toString() const {
    std::string text = "{";
    for (const std::string& element : m_Elements) {
        text.append(text.size() > 1 ? ",\"" : "\"").append(element).append("\"");
    }
    return text.append("}");
}

}  // namespace qo::base::config
