/*
 * Builds generated code from templates and breaks its long lines. Callers run fill first and wrap
 * on the result, because the length of a line is known only once its values are in. For each line
 * that is too long, wrap asks findBreak for a column, cuts there and tries again with the rest.
 */
#include "Text.h"

#include <algorithm>
#include <stdexcept>

namespace idlgen {
namespace {

// Counted in bytes, so a character outside ASCII takes up more than one in UTF-8.
constexpr std::size_t lineLength = 120;

template <class TakeLine>
void forEachLine(std::string_view text, const TakeLine& takeLine) {
    // A line break at the end adds no empty line: "a\n\nb\n" gives "a", "" and "b". An empty text
    // gives no line at all.
    while (!text.empty()) {
        const std::size_t end = text.find('\n');
        takeLine(text.substr(0, end));
        text.remove_prefix(end == std::string_view::npos ? text.size() : end + 1);
    }
}

std::string indented(std::string_view text, std::size_t columns) {
    std::string result;
    bool isFirst = true;
    forEachLine(text, [&](std::string_view line) {
        result += isFirst ? "" : "\n";
        // The first line follows the spaces that fill has already copied, and empty lines get no
        // trailing spaces.
        result += isFirst || line.empty() ? "" : std::string(columns, ' ');
        result += line;
        isFirst = false;
    });
    return result;
}

/// Where a line that is too long can be broken, and how far its rest is indented; {0, 0} when it can't. The brackets
/// are those that earlier lines have left open, by the column behind them.
std::pair<std::size_t, std::size_t> findBreak(std::string_view line, std::vector<std::size_t> brackets) {
    std::pair<std::size_t, std::size_t> result;
    std::size_t depth = std::string_view::npos;  // of the break; outer ones read better
    // A comma in column 119 is the last that counts, as a break behind it leaves exactly 120
    // characters.
    for (std::size_t column = 0; column < line.size() && column < lineLength; ++column) {
        const char sign = line[column];
        if (sign == '(' || sign == '<' || sign == '{') {
            brackets.push_back(column + 1);
            // Only a fallback, which a suitable comma or equals sign further on replaces.
            if (sign == '(' && result.first == 0) {
                result = {column + 1, line.find_first_not_of(' ') + 4};
            }
        } else if ((sign == ')' || sign == '>' || sign == '}') && !brackets.empty()) {
            brackets.pop_back();
        } else if (line.substr(column, 2) == ", " && !brackets.empty() && brackets.size() <= depth) {
            // The last comma at the outermost depth wins. In "f(a, g(b, c), d)" the one behind b
            // is at depth 2 and is passed over, while the one behind g(b, c) replaces the one
            // behind a.
            result = {column + 1, brackets.back()};
            depth = brackets.size();
        } else if (sign == '=' && brackets.empty() && depth == std::string_view::npos) {
            result = {column + 1, line.find_first_not_of(' ') + 4};
        }
    }
    return result;
}

}  // namespace

std::string fill(std::string_view text, std::initializer_list<std::pair<std::string_view, std::string_view>> values) {
    std::string result;
    if (!text.empty() && text.front() == '\n') {
        text.remove_prefix(1);
    }
    // Values go straight into the result and aren't searched again, so a "${" inside a value stays
    // as it is.
    for (std::size_t place = text.find("${"); place != std::string_view::npos; place = text.find("${")) {
        result += text.substr(0, place);
        text.remove_prefix(place + 2);
        const std::size_t end = text.find('}');
        const std::string_view name = text.substr(0, end);
        text.remove_prefix(end + 1);

        const auto* const value =
            std::find_if(values.begin(), values.end(), [&](const auto& one) { return one.first == name; });
        if (value == values.end()) {
            throw std::logic_error("a template has the place ${" + std::string(name) + "}, and gets no value for it");
        }
        // Without a line break so far, rfind gives npos, and adding 1 wraps it to 0, the start of
        // the result.
        const std::size_t lineStart = result.rfind('\n') + 1;
        const bool isAlone =
            result.find_first_not_of(' ', lineStart) == std::string::npos && (text.empty() || text.front() == '\n');
        if (value->second.empty() && isAlone) {
            result.erase(lineStart);
            text.remove_prefix(text.empty() ? 0 : 1);
        } else {
            result += indented(value->second, isAlone ? result.size() - lineStart : 0);
        }
    }
    result += text;
    return result;
}

std::string joinTexts(const std::vector<std::string>& texts, std::string_view separator) {
    return join(texts, separator, [](const std::string& text) { return text; });
}

std::string commented(std::string_view comment) {
    std::string result;
    forEachLine(comment, [&](std::string_view line) {
        result += "///";
        result += line.empty() ? "" : " ";
        result += line;
        result += '\n';
    });
    return result;
}

std::string wrap(std::string_view text) {
    std::string result;
    forEachLine(text, [&](std::string_view line) {
        std::string rest(line);
        std::vector<std::size_t> brackets;
        while (rest.size() > lineLength) {
            const auto [column, indentation] = findBreak(rest, brackets);
            if (column == 0) {
                break;
            }
            result += rest.substr(0, column) + '\n';
            // The rest counts as standing inside one open bracket at its indentation, so the next
            // break at a comma of that depth aligns to the same column.
            brackets = {indentation};
            rest = std::string(indentation, ' ') + rest.substr(rest.find_first_not_of(' ', column));
        }
        result += rest + '\n';
    });
    return result;
}

}  // namespace idlgen
