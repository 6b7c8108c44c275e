#pragma once

#include <string>
#include <string_view>

namespace qo::base::config {

/// Writes a configuration file whose text can't be read as it stands; Configuration::loadFile() and the keys "config",
/// "include" and "bincfg" read it. This keeps curious eyes off and is no encryption: there is no key.
bool writeScrambledFile(const std::string& path, std::string_view text);

}  // namespace qo::base::config
