/*
 * Writes the C++ that the platform's side needs to handle the defined types: a header for each
 * header of the layout, a source with tables for an interface, and one source with the shapes of
 * the named records. emitPlatformTypes is the way in; it gets whole texts from headerText, tables
 * and sharedShapes, which fill the templates below from the model. The generated parts refer to
 * each other by name and by place, so record names, suffixes and the order of operations have to
 * agree between them. No state is kept: results are appended to outputs.
 */
#include "Emitters.h"
#include "Names.h"
#include "Text.h"

#include <algorithm>
#include <set>
#include <string_view>

namespace idlgen {
namespace {

using Kind = TypeDefinition::Kind;

constexpr std::string_view namesText = R"(
namespace qo::iface::mgr::${package} {

${names}

}  // namespace qo::iface::mgr::${package})";

// The static type is only declared here; its definition comes from tableText, so that users of the
// header don't see the tables. Operations and attributes each take a struct from places, and the
// content is the aliases followed by the carried records.
constexpr std::string_view interfaceText = R"(
/// What travels with the operations and attributes of ${name}. The type itself is a name for wiring.
struct ${name} {
    /// The places in the tables.
    ${operations}
    ${attributes}

    ${content}

    static const ::qo::comm::InterfaceType type;
};)";

// The enumeration is unnamed and unscoped, so its values are written Operation::Start and serve as
// an index without a cast.
constexpr std::string_view placesText = R"(
struct ${name} {
    enum : std::size_t {
        ${places}
    };
};)";

constexpr std::string_view visitorsText = R"(
namespace qo::iface {

${visitors}

}  // namespace qo::iface)";

// Passes the members to the callable in a single call, in the order of the definition: a record
// with x and y gives callable(member("x", record.x), member("y", record.y)). Record is deduced, so
// constant records work, too.
constexpr std::string_view membersText = R"(
template <>
struct Members<${record}> {
    template <class Record, class Callable>
    static decltype(auto) with(Record&${parameter}, Callable&& callable) {
        return callable(${members});
    }
};)";

// Without an initializer this only declares the specialized static member. It keeps users of the
// header from instantiating the general one, and one source has to hold the definition.
constexpr std::string_view shapeDeclarationText = R"(
template <>
const Shape Described<${record}>::shape;)";

constexpr std::string_view shapesText = R"(
// The compilers know the offsets in all records, also in those that hold a map or a variant.
#pragma GCC diagnostic ignored "-Winvalid-offsetof"

namespace qo::iface {

${shapes}

}  // namespace qo::iface)";

constexpr std::string_view shapeText = R"(
QO_RECORD_SHAPE(
    ${record},
    ${fields}
);)";

constexpr std::string_view enumeratorsText = R"(
template <>
struct Enumerators<${enumeration}> {
    static constexpr Enumerator table[] = {
        ${enumerators}
    };
};)";

constexpr std::string_view alternativesText = R"(
template <>
struct Alternatives<${variant}> {
    static constexpr const char* names[] = {${names}};
};)";

// The shapes open qo::iface themselves, so they have to stand before the package's namespace or
// they would be nested in it. The tables are local to the source, but the type is defined outside
// the unnamed namespace because it belongs to a struct of the header.
constexpr std::string_view tableText = R"(
#include <qo/iface/mgr/${path}.h>

#include <iterator>

${shapes}

namespace qo::iface::mgr::${package} {
namespace {

using ::qo::comm::recordType;

${tables}

}  // namespace

const ::qo::comm::InterfaceType ${name}::type{"${fullName}", ${operations}, ${attributes}};

}  // namespace qo::iface::mgr::${package}
)";

// A record without members gets no parameter name, which would be unused, and no declaration of a
// shape. The second has to match shape(), which writes no definition for such a record.
std::string visitor(const std::string& record, const std::vector<Member>& members) {
    const std::string calls = join(members, ", ", [](const Member& member) {
        return "member(\"" + member.name + "\", record." + member.name + ')';
    });
    return joinTexts(
        {fill(membersText, {{"record", record}, {"parameter", members.empty() ? "" : " record"}, {"members", calls}}),
         members.empty() ? "" : fill(shapeDeclarationText, {{"record", record}})},
        "\n");
}

std::string visitor(const TypeDefinition& type) {
    const std::string name = fullName(type);
    switch (type.kind) {
        case Kind::Record:
            return visitor(name, type.members);
        case Kind::Enumeration:
            return fill(enumeratorsText, {{"enumeration", name},
                                          {"enumerators", join(type.enumerators, "\n", [&](const Enumerator& one) {
                                               // Pairs the value with the name from the
                                               // definitions, not with enumeratorName: no macro can
                                               // replace a name inside quotes. NO_DATA with the
                                               // value 3 becomes {3, "NO_DATA"}.
                                               return '{' + std::to_string(one.value) + ", \"" + one.name + "\"},";
                                           })}});
        case Kind::Variant:
            return fill(alternativesText,
                        {{"variant", name},
                         {"names", join(type.members, ", ", [](const Member& one) { return '"' + one.name + '"'; })}});
        // An alias is the same C++ type as its meaning, so a specialization of its own could
        // collide with the one for that type.
        case Kind::Alias:
            break;
    }
    return {};
}

// Types are written with their full names, because the struct stands in a package of the
// platform's side while the types belong to the application's side.
std::string record(const std::string& name, const std::vector<Member>& members) {
    const std::string lines = join(members, "\n", [](const Member& member) {
        return cppType(member.type, fullName) + ' ' + member.name + initialValue(member, fullName) + ';';
    });
    return lines.empty() ? "struct " + name + " {};"
                         : fill("struct ${name} {\n    ${members}\n};", {{"name", name}, {"members", lines}});
}

/// The records of an interface, by the names that they have on the platform's side.
template <class TakeRecord>
void forEachRecord(const Definition& interface, const TakeRecord& takeRecord) {
    // An operation gives two records even if it has no results: Start gives StartArg and StartRes.
    // The function tables() spells these suffixes out again, so a change here is needed there as
    // well.
    for (const Operation& operation : interface.operations) {
        takeRecord(operation.name + "Arg", operation.arguments);
        takeRecord(operation.name + "Res", operation.results);
    }
    for (const Attribute& attribute : interface.attributes) {
        takeRecord(attribute.name + "Status", attribute.members);
    }
}

std::string alias(const std::string& name, const TypeDefinition& type) {
    return "using " + name + " = " + fullName(type) + ';';
}

/// Numbers the operations or the attributes of an interface. An unnamed enumeration must not be empty.
template <class Items>
std::string places(const std::string& name, const Items& items) {
    if (items.empty()) {
        return "struct " + name + " {};";
    }
    // The places count from 0 in the order of the definition. The function tables() goes through
    // the same list in the same order, which makes a place the index of its entry: Start and Stop
    // become 0 and 1.
    const auto place = [](const auto& one) { return one.name + ','; };
    return fill(placesText, {{"name", name}, {"places", join(items, "\n", place)}});
}

/// Types of an interface are there under their own names, and types of collections where a name is stated.
std::string interfaceStruct(const Definition& interface, const Model& model) {
    std::vector<std::string> aliases;
    for (const TypeDefinition& type : interface.types) {
        aliases.push_back(alias(type.platformName.empty() ? type.name : type.platformName, type));
    }
    for (const Definition& definition : model.definitions()) {
        for (const TypeDefinition& type : definition.types) {
            const std::string scope = interface.name + "::";
            // The platform name "Lifecycle::State" puts a type into the struct of interface
            // Lifecycle if both are in the same package. The scope includes the colons, so
            // "LifecycleExtra::State" doesn't match, and substr leaves "State" as the alias.
            if (definition.package == interface.package && type.platformName.compare(0, scope.size(), scope) == 0) {
                aliases.push_back(alias(type.platformName.substr(scope.size()), type));
            }
        }
    }
    std::vector<std::string> records;
    forEachRecord(interface, [&](const std::string& name, const std::vector<Member>& members) {
        records.push_back(record(name, members));
    });
    return fill(interfaceText, {{"name", interface.name},
                                {"operations", places("Operation", interface.operations)},
                                {"attributes", places("Attribute", interface.attributes)},
                                {"content", joinTexts({joinTexts(aliases, "\n"), joinTexts(records, "\n")}, "\n\n")}});
}

std::string collectionAliases(const Definition& collection) {
    return join(collection.types, "\n", [](const TypeDefinition& type) {
        // A platform name with a scope is left to interfaceStruct, which writes the alias into the
        // struct of that interface.
        const bool isHere = !type.platformName.empty() && type.platformName.find("::") == std::string::npos;
        return isHere ? alias(type.platformName, type) : "";
    });
}

// The name as seen from inside qo::iface, where both the specializations and the shapes stand, for
// example mgr::com::corvane::navigation::Lifecycle::StartArg.
std::string recordName(const Definition& interface, const std::string& name) {
    return "mgr::" + packageSpace(interface) + "::" + interface.name + "::" + name;
}

std::string visitors(const Header& header) {
    const Definition& definition = *header.definition;
    std::vector<std::string> texts;
    // These are the types that the application's header holds, which can include types of another
    // collection. Going through the definition's own types instead would miss those.
    for (const TypeDefinition* type : header.types) {
        texts.push_back(visitor(*type));
    }
    forEachRecord(definition, [&](const std::string& name, const std::vector<Member>& members) {
        texts.push_back(visitor(recordName(definition, name), members));
    });
    return joinTexts(texts, "\n\n");
}

std::string includes(const Header& header) {
    const Definition& definition = *header.definition;
    // The set drops duplicates and sorts the lines, so the order of the header's includes doesn't
    // affect the output.
    std::set<std::string> files{"#include <qo/iface/Shape.h>", "#include <qo/sdk/" + path(definition) + ".h>"};
    if (definition.isInterface) {
        files.insert("#include <qo/comm/InterfaceType.h>");
    }
    for (const Definition* other : header.includes) {
        files.insert("#include <qo/iface/mgr/" + path(*other) + ".h>");
    }
    return joinTexts({files.begin(), files.end()}, "\n");
}

/// Describes the same types as the application's header of that name holds.
std::string headerText(const Header& header, const Model& model) {
    const Definition& definition = *header.definition;
    const std::string names =
        definition.isInterface ? interfaceStruct(definition, model) : collectionAliases(definition);
    const std::string visitorTexts = visitors(header);
    // The names come first, because the visitors specialize templates for records such as
    // StartArg, which must be declared by then.
    const std::string content =
        joinTexts({names.empty() ? "" : fill(namesText, {{"package", packageSpace(definition)}, {"names", names}}),
                   visitorTexts.empty() ? "" : fill(visitorsText, {{"visitors", visitorTexts}})},
                  "\n\n");
    return wrap(fill(typesHeaderText, {{"includes", includes(header)}, {"content", content}}));
}

/// Records without members share one shape, which needs no definition.
std::string shape(const std::string& record, std::vector<Member> members) {
    // The parameter is a copy, so the definition keeps its order. Names are compared byte by byte,
    // capitals first: b, a, C become C, a, b. The struct and its Members stay in the order of the
    // definition.
    std::sort(members.begin(), members.end(), [](const Member& a, const Member& b) { return a.name < b.name; });
    const std::string fields = join(members, ",\n", [](const Member& member) {
        return "QO_FIELD(" + member.name + (member.takesOne ? ").orOne()" : ")");
    });
    return members.empty() ? "" : fill(shapeText, {{"record", record}, {"fields", fields}});
}

std::string shapes(const std::vector<std::string>& texts) {
    const std::string joined = joinTexts(texts, "\n\n");
    return joined.empty() ? "" : fill(shapesText, {{"shapes", joined}});
}

/// The shapes of the records that have a name in the definitions. Any interface may use them.
std::string sharedShapes(const Model& model) {
    // Files are collected along with the records, so a definition that has none adds no include.
    // Keeping these shapes in one source gives each a single definition, however many interfaces
    // use the record.
    std::set<std::string> files;
    std::vector<std::string> texts;
    for (const Definition& definition : model.definitions()) {
        for (const TypeDefinition& type : definition.types) {
            if (type.kind == Kind::Record) {
                files.insert("#include <qo/iface/mgr/" + path(definition) + ".h>");
                texts.push_back(shape(fullName(type), type.members));
            }
        }
    }
    return joinTexts({joinTexts({files.begin(), files.end()}, "\n"), shapes(texts)}, "\n\n") + '\n';
}

// The records of arguments, results and states belong to one interface, so its own source can
// define their shapes.
std::string carriedShapes(const Definition& interface) {
    std::vector<std::string> texts;
    forEachRecord(interface, [&](const std::string& name, const std::vector<Member>& members) {
        texts.push_back(shape(recordName(interface, name), members));
    });
    return shapes(texts);
}

std::string tables(const Definition& interface) {
    const auto recordType = [&](const std::string& name) { return ", &recordType<" + name + '>'; };
    const std::string scope = interface.name + "::";
    const std::string operations = join(interface.operations, "\n", [&](const Operation& operation) {
        // An operation without an error type gets a null pointer in that place. The error is a
        // type from the definitions and needs its full name, whereas the carried records are found
        // through the interface's struct.
        const std::string error =
            operation.error.empty() ? ", nullptr" : recordType(cppType(operation.error[0], fullName));
        return "{\"" + operation.name + '"' + recordType(scope + operation.name + "Arg") +
               recordType(scope + operation.name + "Res") + error + "},";
    });
    const std::string attributes = join(interface.attributes, "\n", [&](const Attribute& attribute) {
        return "{\"" + attribute.name + '"' + recordType(scope + attribute.name + "Status") + "},";
    });
    // Without entries, table writes no array, so there is nothing that std::size could be applied
    // to. The type then gets "nullptr, 0" instead of the array's name and size.
    return wrap(
        fill(tableText, {{"path", path(interface)},
                         {"shapes", carriedShapes(interface)},
                         {"package", packageSpace(interface)},
                         {"name", interface.name},
                         {"fullName", interface.fullName()},
                         {"tables", joinTexts({table("::qo::comm::OperationType", "operations", operations),
                                               table("::qo::comm::AttributeType", "attributes", attributes)},
                                              "\n\n")},
                         {"operations", operations.empty() ? "nullptr, 0" : "operations, std::size(operations)"},
                         {"attributes", attributes.empty() ? "nullptr, 0" : "attributes, std::size(attributes)"}}));
}

}  // namespace

void emitPlatformTypes(const Model& model, const Layout& layout, Outputs& outputs) {
    for (const Header& header : layout.headers()) {
        const Definition& definition = *header.definition;
        outputs.push_back({"platform/qo/iface/mgr/" + path(definition) + ".h", headerText(header, model), &definition});
        if (definition.isInterface) {
            outputs.push_back({"platform/" + path(definition) + ".cpp", tables(definition), &definition});
        }
    }
    // The shared shapes come from the whole model, so there is no single definition to name with
    // this output.
    outputs.push_back({"platform/SharedShapes.cpp", sharedShapes(model), nullptr});
}

}  // namespace idlgen
