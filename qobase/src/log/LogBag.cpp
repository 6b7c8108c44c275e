/*
 * Turns "Context" definitions such as "a::b 1F" into registry patterns. The text before the first
 * blank is the pattern, the rest its hexadecimal mask. The patterns are applied to existing
 * contexts once, after the last definition.
 */
#include <qo/base/log/Context.h>
#include <qo/base/log/Settings.h>
#include <qo/base/strings/Text.h>

#include <cstdlib>

namespace qo::base::log {

namespace {

constexpr std::string_view blanks = " \t";

std::uint32_t toMask(const std::string& text) {
    char* end = nullptr;
    const unsigned long mask = std::strtoul(text.c_str(), &end, 16);
    // Without a hexadecimal digit at the start strtoul stops where it began, and the standard mask
    // is used.
    return end == text.c_str() ? flag::standardMask : static_cast<std::uint32_t>(mask);
}

}  // namespace

void LogBag::apply(const std::vector<std::string>& definitions) {
    const auto registry = ensureContextLogging();
    if (!registry) {
        return;
    }
    for (const std::string& definition : definitions) {
        const std::size_t nameEnd = definition.find_first_of(blanks);
        if (nameEnd == std::string::npos) {
            ContextStandard(typeid(LogBag)).warn("Invalid 'Context' definition: %s", definition.c_str());
            // A definition without a mask is reported, and the others still count.
            continue;
        }
        const std::string_view mask = strings::trim(std::string_view(definition).substr(nameEnd), blanks);
        registry->setPattern(definition.substr(0, nameEnd), toMask(std::string(mask)));
    }
    registry->reapplyPatterns();
}

}  // namespace qo::base::log
