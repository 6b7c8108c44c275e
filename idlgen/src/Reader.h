#pragma once

#include "Definition.h"

#include <string>
#include <string_view>

namespace idlgen {

/// Turns the text of a definition file into its pieces. Both throw a Problem at the first place that can't be read.
Definition readDefinition(const std::string& file, std::string_view text);
Catalogue readCatalogue(const std::string& file, std::string_view text);

}  // namespace idlgen
