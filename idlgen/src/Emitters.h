#pragma once

#include "Layout.h"
#include "Model.h"

#include <string>
#include <vector>

namespace idlgen {

/// A file to write, by its path below the output folder.
struct Output {
    std::string path;
    std::string text;
};
using Outputs = std::vector<Output>;

// One emitter a kind of output. Each adds its files.

/// The application's side: a header for each interface and each collection of types.
void emitSdkHeaders(const Layout& layout, Outputs& outputs);

/// The platform's side: the records of each interface, the names by which members, enumerators and alternatives travel,
/// and the tables of operations and attributes.
void emitPlatformTypes(const Model& model, Outputs& outputs);

}  // namespace idlgen
