#pragma once

#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace idlgen {

/// Fills the places of a text:
///     fill(R"(
///     struct ${name} {
///         ${members}
///     };)", {{"name", "Version"}, {"members", "int a;\nint b;"}})
/// The line break in front is dropped. Every line of a value is indented like its place; a line that holds nothing but
/// an empty value disappears. Throws for a place without a value.
std::string fill(std::string_view text, std::initializer_list<std::pair<std::string_view, std::string_view>> values);

/// The texts that a function makes of the items, with a separator between them. Empty texts are left out.
template <class Items, class MakeText>
std::string join(const Items& items, std::string_view separator, const MakeText& makeText) {
    std::string joined;
    for (const auto& item : items) {
        const std::string text = makeText(item);
        if (!text.empty()) {
            joined += joined.empty() ? "" : separator;
            joined += text;
        }
    }
    return joined;
}

/// The same for texts that are there already.
std::string joinTexts(const std::vector<std::string>& texts, std::string_view separator);

/// A comment as it stands above a declaration, with a line break behind it; nothing for an empty one.
std::string commented(std::string_view comment);

/// Breaks lines that are longer than 120 columns: behind a comma, with the rest aligned to the open bracket, or behind
/// an equals sign.
std::string wrap(std::string_view text);

}  // namespace idlgen
