/*
 * Turns the raw name of a type into a readable context name. It demangles the name, then drops
 * template arguments, parenthesized parts, trailing pointer marks and blanks. A name that can't be
 * demangled is reported on stderr and used raw.
 */
#include <qo/base/log/ContextName.h>

#include <cxxabi.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string_view>

namespace qo::base::log {

namespace {

// The position after the '>' that closes the '<' before `position`.
std::size_t skipArguments(std::string_view text, std::size_t position) {
    // Starts at depth 1 for the '<' already read. In "A<B<C>>::D" the depth goes to 2, 1 and 0,
    // and the result points at "::D".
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
            // Arguments leave an empty "<>" behind. If the '<' is never closed, npos ends the loop
            // and the rest is lost.
            result += position == std::string_view::npos ? "<" : "<>";
        } else if (character == '(') {
            const std::size_t end = text.find(')', position);
            if (end != std::string_view::npos) {
                // Skips the colons too: "ns::(anonymous namespace)::Foo" becomes "ns::Foo". The
                // minimum handles a text that ends there, where the search gives npos.
                position = std::min(text.find_first_not_of(':', end + 1), text.size());
            }
        } else {
            result += character;
        }
    }
    return result;
}

std::string describeFailure(int status, const std::string& rawName) {
    switch (status) {
        case -1:
            return "memory allocation failure";
        case -2:
            return "mangled name is not valid [" + rawName + ']';
        case -3:
            return "invalid arguments passed";
        default:
            return "unexpected return code: " + std::to_string(status);
    }
}

}  // namespace

std::string prepareContextName(const char* rawName) {
    // Steps over a leading '*', which isn't part of the mangled name.
    rawName += *rawName == '*';
    int status = 0;
    // The demangler allocates its result with malloc, so it must be given to free.
    const std::unique_ptr<char, void (*)(void*)> demangled(abi::__cxa_demangle(rawName, nullptr, nullptr, &status),
                                                           std::free);
    if (!demangled) {
        std::fprintf(stderr, "abi::__cxa_demangle: %s.\n", describeFailure(status, rawName).c_str());
        return rawName;
    }
    std::string name = stripTypeDecorations(demangled.get());
    // Gives a pointer type the name of what it points to. If nothing but stars is left, npos + 1
    // is 0 and the name becomes empty.
    name.erase(name.find_last_not_of('*') + 1);
    name.erase(std::remove(name.begin(), name.end(), ' '), name.end());
    return name;
}

}  // namespace qo::base::log
