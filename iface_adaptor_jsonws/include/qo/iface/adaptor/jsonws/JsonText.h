#pragma once

#include <string>
#include <string_view>
#include <utility>

namespace Json {
class Value;
}

namespace qo::iface::adaptor::jsonws {

/// One JSON value, written as it travels: without spaces, the members of objects in ascending byte order. It comes from
/// toJson() or JsonView::text(), and becomes part of a message. The default is null.
class JsonText {
public:
    JsonText() = default;

    /// Takes a text that has this form already; nothing is checked.
    explicit JsonText(std::string text) : m_Text(std::move(text)) {}

    static JsonText of(const Json::Value& value);

    std::string_view view() const { return m_Text.empty() ? "null" : std::string_view(m_Text); }
    bool isNull() const { return view() == "null"; }

private:
    std::string m_Text;  // empty for null, too
};

}  // namespace qo::iface::adaptor::jsonws
