#pragma once

#include "Layout.h"
#include "Model.h"

#include <string>
#include <string_view>
#include <vector>

namespace idlgen {

/// A file to write, by its path below the output folder.
struct Output {
    std::string path;
    std::string text;
    const Definition* source;  // null for what follows from all of them
};
using Outputs = std::vector<Output>;

/// A header that holds types.
inline constexpr std::string_view typesHeaderText = R"(
#pragma once

${includes}

${content}
)";

// One emitter a kind of output. Each adds its files.

/// The application's side: a header for each interface and each collection of types.
void emitSdkHeaders(const Layout& layout, Outputs& outputs);

/// The platform's side: the records of each interface, the names by which members, enumerators and alternatives travel,
/// and the tables of operations and attributes.
void emitPlatformTypes(const Model& model, const Layout& layout, Outputs& outputs);

/// For the JSON adaptors: beside each operation and attribute, how its records are read and written.
void emitJsonTables(const Model& model, Outputs& outputs);

/// For the function-call adaptors: client objects, and facades to an application's implementation.
void emitCallAdaptors(const Model& model, Outputs& outputs);

/// The SDK object's getters and setters, for all interfaces of the catalogue.
void emitSdkObject(const Model& model, Outputs& outputs);

}  // namespace idlgen
