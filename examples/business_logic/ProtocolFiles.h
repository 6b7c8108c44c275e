#pragma once

#include <map>
#include <string>
#include <string_view>

namespace sample {

/// The texts of the files under protocol/, by their names without ".json". Embed.cmake writes the source.
std::map<std::string, std::string_view> protocolFiles();

}  // namespace sample
