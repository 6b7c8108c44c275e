/*
 * Writes, for each interface, the tables by which the JSON adaptors handle its operations and
 * attributes. emitJsonTables adds one header that declares both directions and two sources that
 * define one each. Both sources come from the same template and the same function, source, and
 * differ only in the three words of a Direction. A row names the records of an operation or
 * attribute and is marked when they contain a secret.
 */
#include "Emitters.h"
#include "Names.h"
#include "Text.h"

#include <string_view>

namespace idlgen {
namespace {

// Constants at namespace scope are local to their source in C++ unless declared extern. The
// sources include this header, which gives their definitions the linkage that other files need.
constexpr std::string_view headerText = R"(
#pragma once

#include <qo/iface/adaptor/jsonws/CalledInterface.h>
#include <qo/iface/adaptor/jsonws/ServedInterface.h>

namespace qo::iface::adaptor::jsonws::${package} {

extern const CalledInterface ${name}Facade;
extern const ServedInterface ${name}Provider;

}  // namespace qo::iface::adaptor::jsonws::${package}
)";

// The last definition has to produce the names that headerText declares: the words Called and
// Facade give CalledInterface and the suffix Facade, the words Served and Provider give
// ServedInterface and Provider.
constexpr std::string_view sourceText = R"(
#include <qo/iface/adaptor/jsonws/InterfaceTables.h>
#include <qo/iface/adaptor/jsonws/${path}.h>
#include <qo/iface/mgr/${path}.h>

namespace qo::iface::adaptor::jsonws::${package} {
namespace {

namespace types = sdk::${package};
using Records = mgr::${package}::${name};

${tables}

}  // namespace

const ${Called}Interface ${name}${Role}{Records::type, ${operations}, ${attributes}};

}  // namespace qo::iface::adaptor::jsonws::${package}
)";

/// One direction in which an interface travels, with the words that its tables are made of.
struct Direction {
    std::string called;  // calledOperation
    std::string type;    // CalledOperation
    std::string role;    // LifecycleFacade
};

// Makes one row, such as "calledAttribute<Records::SpeedStatus>()," or the same call wrapped in
// secret(...).
std::string line(const std::string& maker, const std::string& records, bool isSecret) {
    const std::string call = maker + '<' + records + ">()";
    return isSecret ? "secret(" + call + ")," : call + ',';
}

std::string source(const Definition& interface, const Direction& direction) {
    const NameOf nameOf = adaptorNames(interface);
    const std::string operations = join(interface.operations, "\n", [&](const Operation& operation) {
        const std::string error =
            join(operation.error, "", [&](const TypeUse& use) { return ", " + cppType(use, nameOf); });
        // A row covers arguments and results together, so a secret in either one marks the whole
        // operation. hasSecrets also looks into the types that the members use.
        return line(direction.called + "Operation",
                    "Records::" + operation.name + "Arg, Records::" + operation.name + "Res" + error,
                    hasSecrets(operation.arguments) || hasSecrets(operation.results));
    });
    const std::string attributes = join(interface.attributes, "\n", [&](const Attribute& attribute) {
        return line(direction.called + "Attribute", "Records::" + attribute.name + "Status",
                    hasSecrets(attribute.members));
    });
    // The table's element type and the interface's type both start with the direction's type word,
    // so they can't get out of step. An empty list passes nullptr, since C++ has no empty arrays.
    return wrap(fill(sourceText, {{"path", path(interface)},
                                  {"package", packageSpace(interface)},
                                  {"name", interface.name},
                                  {"tables", joinTexts({table(direction.type + "Operation", "operations", operations),
                                                        table(direction.type + "Attribute", "attributes", attributes)},
                                                       "\n\n")},
                                  {"Called", direction.type},
                                  {"Role", direction.role},
                                  {"operations", operations.empty() ? "nullptr" : "operations"},
                                  {"attributes", attributes.empty() ? "nullptr" : "attributes"}}));
}

}  // namespace

// Adds three files for each interface and none for collections of types. Each output points to its
// definition, which has to live as long as the outputs.
void emitJsonTables(const Model& model, Outputs& outputs) {
    for (const Definition& definition : model.definitions()) {
        if (definition.isInterface) {
            outputs.push_back({"jsonws/qo/iface/adaptor/jsonws/" + path(definition) + ".h",
                               fill(headerText, {{"package", packageSpace(definition)}, {"name", definition.name}}),
                               &definition});
            // Two files, so that a program contains only the direction that it uses.
            outputs.push_back({"jsonws/" + path(definition) + "Facade.cpp",
                               source(definition, {"called", "Called", "Facade"}), &definition});
            outputs.push_back({"jsonws/" + path(definition) + "Provider.cpp",
                               source(definition, {"served", "Served", "Provider"}), &definition});
        }
    }
}

}  // namespace idlgen
