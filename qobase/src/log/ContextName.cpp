#include "ContextName.h"

#include <boost/core/demangle.hpp>

#include <algorithm>
#include <string_view>

namespace qo::base::log {

namespace {

// The position after the '>' that closes the '<' before `position`.
std::size_t skipArguments(std::string_view text, std::size_t position) {
    for (int depth = 1; position < text.size(); ++position) {
        depth += text[position] == '<' ? 1 : text[position] == '>' ? -1 : 0;
        if (depth == 0) {
            return position + 1;
        }
    }
    return std::string_view::npos;
}

std::string stripTypeDecorations(std::string_view text) {
    std::string result;
    std::size_t position = 0;
    while (position < text.size()) {
        const char character = text[position++];
        if (character == '<') {
            position = skipArguments(text, position);
            result += position == std::string_view::npos ? "<" : "<>";
        } else if (character == '(') {
            const std::size_t end = text.find(')', position);
            if (end != std::string_view::npos) {
                position = std::min(text.find_first_not_of(':', end + 1), text.size());
            }
        } else {
            result += character;
        }
    }
    return result;
}

}  // namespace

std::string prepareContextName(const char* rawName) {
    std::string name = stripTypeDecorations(boost::core::demangle(rawName + (*rawName == '*')));
    name.erase(name.find_last_not_of('*') + 1);
    name.erase(std::remove(name.begin(), name.end(), ' '), name.end());
    return name;
}

}  // namespace qo::base::log
