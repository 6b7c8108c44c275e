/*
 * Wraps the JSON library so that unusable input gives an empty optional instead of an exception or
 * a wrong conversion.
 */
#include "Json.h"

#include <qo/base/strings/Text.h>

#include <limits>
#include <memory>

namespace qo::app::deploy {

std::optional<Json::Value> parseJson(const std::string& text, std::string& errors) {
    try {
        const std::unique_ptr<Json::CharReader> reader(Json::CharReaderBuilder().newCharReader());
        Json::Value root;
        if (reader->parse(text.data(), text.data() + text.size(), &root, &errors)) {
            return root;
        }
        // The library's message spans several lines; joined, it fits into one log entry.
        base::strings::replaceAll(errors, "\n", " ");
    } catch (const std::exception& error) {
        errors = error.what();
    }
    return std::nullopt;
}

std::optional<std::string> asText(const Json::Value& value) {
    if (value.isString() || value.isNumeric() || value.isBool()) {
        return value.asString();
    }
    return std::nullopt;
}

std::optional<std::uint32_t> asUnsigned(const Json::Value& value) {
    if (!value.isNumeric() && !value.isBool()) {
        return std::nullopt;
    }
    const double number = value.asDouble();
    // Checked before the cast, which is undefined for a double out of range. So 7.9 gives 7, while
    // -0.5 and 4294967296 give nothing.
    if (number >= 0 && number <= std::numeric_limits<std::uint32_t>::max()) {
        return static_cast<std::uint32_t>(number);
    }
    return std::nullopt;
}

}  // namespace qo::app::deploy
