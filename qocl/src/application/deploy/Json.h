#pragma once

#include <json/json.h>

#include <cstdint>
#include <optional>
#include <string>

namespace qo::app::deploy {

/// Reads JSON from outside. Comments are accepted. Nothing when it is no JSON or too deeply nested; `errors` then says
/// what is wrong, and where.
std::optional<Json::Value> parseJson(const std::string& text, std::string& errors);

/// A text; numbers and truth values count as their JSON form, everything else as absent.
std::optional<std::string> asText(const Json::Value& value);

/// A number, without its fraction, when 32 bits hold it; truth values count as 1 and 0, everything else as absent.
std::optional<std::uint32_t> asUnsigned(const Json::Value& value);

}  // namespace qo::app::deploy
