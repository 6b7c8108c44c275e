#pragma once

#include <string>
#include <string_view>

namespace qo::base::strings {

/// A std::string_view parameter that also takes a null pointer, as an empty text.
class NullableText : public std::string_view {
public:
    NullableText() = default;
    NullableText(const char* text) : std::string_view(text ? text : ""), m_IsNull(!text) {}
    NullableText(std::string_view text) : std::string_view(text) {}
    NullableText(const std::string& text) : std::string_view(text) {}

    bool isNull() const { return m_IsNull; }

private:
    bool m_IsNull = false;
};

}  // namespace qo::base::strings
