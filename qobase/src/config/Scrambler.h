#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace qo::base::config {

/// The signature of scrambled files followed by the scrambled text.
std::string scramble(std::string_view text);

/// The text of a scrambled file's content; nothing if the signature is missing.
std::optional<std::string> unscramble(std::string_view content);

}  // namespace qo::base::config
