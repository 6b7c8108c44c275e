#include "Emitters.h"
#include "Names.h"
#include "Text.h"

#include <algorithm>
#include <string_view>
#include <utility>

namespace idlgen {
namespace {

using Kind = TypeDefinition::Kind;

constexpr std::string_view collectionText = R"(
${comment}
namespace qo::sdk::${package}::${name} {

${types}

}  // namespace qo::sdk::${package}::${name})";

constexpr std::string_view interfaceText = R"(
namespace qo::sdk::${package} {
namespace detail {

/// The types, operations and attributes of ${name}.
class I${name} {
public:
    class IListener;

    ${members}
};

/// The outcomes of the operations and the values of the attributes of ${name}.
class I${name}::IListener {
public:
    ${callbacks}
};

}  // namespace detail

${comment}
class ${name} : public detail::I${name} {
public:
    class IListener;

    ${management}
${destructor}
};

/// Hears from ${name}. Its callbacks come one at a time and in order; override those that matter.
class ${name}::IListener : public detail::I${name}::IListener {
public:
    virtual void onAvailable(${name}* /*source*/) {}
    virtual void onUnavailable(${name}* /*source*/) {}

    /// Callbacks are waiting. This delivers them at once; override it to have them delivered in a thread of your own.
    virtual void drain(${name}* source) {
        while (source->deliverNext(this)) {
        }
    }
};

}  // namespace qo::sdk::${package})";

constexpr std::string_view calledOperations = R"(
A call returns at once. Its outcome reaches the listeners, with the context of the call: Answered; Refused; or
Released, when it ended without an answer.)";

constexpr std::string_view calledAttributes = R"(
After subscribe the listeners get each new value of the attribute, until unsubscribe, or until Closed says that the
other side has ended the subscription.)";

constexpr std::string_view calledUsage = R"(
All functions may be called from any thread.)";

constexpr std::string_view calledManagement = R"(
/// The application needs the object no longer and doesn't touch it again.
virtual void release() {}
/// The listener has to stay until it is removed. False when it is there already.
virtual bool addListener(IListener* listener) = 0;
virtual bool removeListener(IListener* listener) = 0;
/// Runs the next callback that waits for the listener; true while there are more.
virtual bool deliverNext(IListener* /*listener*/) { return false; })";

constexpr std::string_view calledDestructor = R"(

protected:
    ~${name}() = default;  // release ends the object)";

constexpr std::string_view implementedOperations = R"(
Every call gets exactly one outcome, which is reported with the context of the call: Answered; Refused; or Released,
when there is no answer.)";

constexpr std::string_view implementedAttributes = R"(
Between subscribe and unsubscribe each new value of the attribute is reported.)";

constexpr std::string_view implementedUsage = R"(
The application implements this class and reports to the listeners, from any thread: first onAvailable, when it is
ready.)";

constexpr std::string_view implementedManagement = R"(
virtual void release() {}
/// The listener stays until it is removed. False when it is there already.
virtual bool addListener(IListener* listener) = 0;
virtual bool removeListener(IListener* listener) = 0;
virtual bool deliverNext(IListener* /*listener*/) { return false; })";

std::string record(const TypeDefinition& type, const Definition& where) {
    const NameOf nameOf = shortNames(where, type.members);
    const std::string members = join(type.members, "\n", [&](const Member& member) {
        return commented(member.comment) + cppType(member.type, nameOf) + ' ' + member.name +
               initialValue(member, nameOf) + ';';
    });
    return members.empty() ? "struct " + type.name + " {};"
                           : fill("struct ${name} {\n    ${members}\n};", {{"name", type.name}, {"members", members}});
}

std::string enumeration(const TypeDefinition& type) {
    const auto text = [](const Enumerator& one) {
        return commented(one.comment) + one.name + (one.number.empty() ? "" : " = " + one.number);
    };
    const std::string line = fill("enum class ${name} : std::int32_t { ${enumerators} };",
                                  {{"name", type.name}, {"enumerators", join(type.enumerators, ", ", text)}});
    if (line.size() < 100 && line.find('\n') == std::string::npos) {
        return line;
    }
    return fill("enum class ${name} : std::int32_t {\n    ${enumerators}\n};",
                {{"name", type.name}, {"enumerators", join(type.enumerators, ",\n", text) + ','}});
}

std::string variant(const TypeDefinition& type, const Definition& where) {
    const NameOf nameOf = shortNames(where, {});
    return "using " + type.name + " = boost::variant<" +
           join(type.members, ", ", [&](const Member& member) { return cppType(member.type, nameOf); }) + ">;";
}

/// What the definition says of a variant, and the names of its alternatives, which C++ has no place for.
std::string variantComment(const TypeDefinition& type) {
    const std::string names = join(type.members, ", ", [](const Member& member) { return member.name; });
    return commented(joinTexts({type.comment, "One of " + names + '.'}, "\n"));
}

std::string typeText(const TypeDefinition& type, const Definition& where) {
    switch (type.kind) {
        case Kind::Record:
            return commented(type.comment) + record(type, where);
        case Kind::Enumeration:
            return commented(type.comment) + enumeration(type);
        case Kind::Variant:
            return variantComment(type) + variant(type, where);
        case Kind::Alias:
            return commented(type.comment) + "using " + type.name + " = " +
                   cppType(type.meaning, shortNames(where, {})) + ';';
    }
    return {};
}

/// The comment of an operation or attribute, with what is said about its members.
std::string memberComment(const std::string& comment, const std::vector<Member>& members) {
    const std::string details = join(members, "\n", [](const Member& member) {
        return member.comment.empty() ? "" : member.name + ": " + member.comment;
    });
    return commented(comment + (comment.empty() || details.empty() ? "" : "\n") + details);
}

std::string operation(const Operation& operation, const Definition& definition) {
    const NameOf nameOf = shortNames(definition, operation.arguments);
    const std::string parameters = join(operation.arguments, "", [&](const Member& member) {
        return (definition.argumentsByValue ? cppType(member.type, nameOf) + ' ' + member.name
                                            : parameter(member, nameOf)) +
               ", ";
    });
    return memberComment(operation.comment, operation.arguments) + "virtual void " + operation.name + '(' + parameters +
           "void* " + contextName(operation.arguments) + ") = 0;";
}

std::string switches(const Attribute& attribute) {
    return fill("${comment}\nvirtual void subscribe${name}() = 0;\nvirtual void unsubscribe${name}() = 0;",
                {{"comment", commented(attribute.comment)}, {"name", attribute.name}});
}

std::string namedInComment(std::string parameter) {
    const std::size_t name = parameter.rfind(' ') + 1;
    return parameter.substr(0, name) + "/*" + parameter.substr(name) + "*/";
}

std::string outcomes(const Operation& operation, const Definition& definition) {
    const NameOf nameOf = shortNames(definition, operation.results);
    const std::string results = join(
        operation.results, "", [&](const Member& member) { return ", " + namedInComment(parameter(member, nameOf)); });
    const std::string error = join(operation.error, "", [&](const TypeUse& use) {
        return ", " + cppType(use, shortNames(definition, {})) + " /*error*/";
    });
    return fill(R"(
${comment}
virtual void ${callback}Answered(void* /*${context}*/${results}) {}
virtual void ${callback}Refused(void* /*context*/${error}) {}
virtual void ${callback}Released(void* /*context*/) {})",
                {{"comment", memberComment({}, operation.results)},
                 {"callback", operation.callback},
                 {"context", contextName(operation.results)},
                 {"results", results},
                 {"error", error}});
}

std::string changes(const Attribute& attribute, const Definition& definition) {
    const NameOf nameOf = shortNames(definition, attribute.members);
    const std::string parameters =
        join(attribute.members, ", ", [&](const Member& member) { return namedInComment(parameter(member, nameOf)); });
    return fill(
        "${comment}\nvirtual void on${name}Changed(${parameters}) {}\nvirtual void on${name}Closed() {}",
        {{"comment", memberComment({}, attribute.members)}, {"name", attribute.name}, {"parameters", parameters}});
}

/// What the definition says, and how to use the class as far as there is something to use.
std::string interfaceComment(const Definition& definition) {
    const bool isCalled = definition.server == Server::BusinessLogic;
    const auto when = [](bool isSo, std::string_view text) {
        return isSo ? std::string(text.substr(1)) : std::string();
    };
    const std::string usage =
        joinTexts({when(true, isCalled ? calledUsage : implementedUsage),
                   when(!definition.operations.empty(), isCalled ? calledOperations : implementedOperations),
                   when(!definition.attributes.empty(), isCalled ? calledAttributes : implementedAttributes)},
                  "\n");
    return commented(joinTexts({definition.comment, usage}, "\n\n"));
}

std::string interface(const Definition& definition, const std::string& types) {
    const std::string operations =
        joinDeclarations(definition.operations, [&](const Operation& one) { return operation(one, definition); });
    const std::string attributes = joinDeclarations(definition.attributes, switches);
    const std::string callbacks =
        join(definition.operations, "\n\n", [&](const Operation& one) { return outcomes(one, definition); });
    const std::string values =
        join(definition.attributes, "\n\n", [&](const Attribute& one) { return changes(one, definition); });
    const bool isCalled = definition.server == Server::BusinessLogic;
    return fill(interfaceText, {{"package", packageSpace(definition)},
                                {"name", definition.name},
                                {"members", joinTexts({types, operations, attributes}, "\n\n")},
                                {"callbacks", joinTexts({callbacks, values}, "\n\n")},
                                {"comment", interfaceComment(definition)},
                                {"management", (isCalled ? calledManagement : implementedManagement).substr(1)},
                                {"destructor", isCalled ? fill(calledDestructor, {{"name", definition.name}}) : ""}});
}

/// The types of a header in their order, each run of one collection in its namespace; for an interface the interface.
std::string content(const Header& header) {
    std::vector<std::string> blocks;
    std::string ownTypes;
    std::string ownComment = commented(header.definition->comment);
    for (auto type = header.types.begin(); type != header.types.end();) {
        const Definition& home = *(*type)->home;
        const auto end =
            std::find_if(type, header.types.end(), [&](const TypeDefinition* one) { return one->home != &home; });
        const std::string types =
            join(std::vector(type, end), "\n\n", [&](const TypeDefinition* one) { return typeText(*one, home); });
        type = end;
        if (home.isInterface) {
            ownTypes += (ownTypes.empty() ? "" : "\n\n") + types;
            continue;
        }
        std::string comment = "// " + header.definition->name + " needs this first.";
        if (&home == header.definition) {
            comment = std::exchange(ownComment, {});
        }
        blocks.push_back(
            fill(collectionText,
                 {{"comment", comment}, {"package", packageSpace(home)}, {"name", home.name}, {"types", types}}));
    }
    if (header.definition->isInterface) {
        blocks.push_back(interface(*header.definition, ownTypes));
    }
    return joinTexts(blocks, "\n\n");
}

std::string includes(const Header& header, const std::string& content) {
    const auto ifUsed = [&](std::string_view name, const std::string& file) {
        return content.find(name) == std::string::npos ? "" : "#include <" + file + '>';
    };
    const bool hasIntegers =
        content.find("std::int") != std::string::npos || content.find("std::uint") != std::string::npos;
    std::set<std::string> own;
    for (const Definition* definition : header.includes) {
        own.insert("#include <qo/sdk/" + path(*definition) + ".h>");
    }
    const std::string standard = joinTexts({hasIntegers ? "#include <cstdint>" : "", ifUsed("std::map", "map"),
                                            ifUsed("std::string", "string"), ifUsed("std::vector", "vector")},
                                           "\n");
    return joinTexts(
        {joinTexts({own.begin(), own.end()}, "\n"), ifUsed("boost::variant", "boost/variant.hpp"), standard}, "\n\n");
}

}  // namespace

void emitSdkHeaders(const Layout& layout, Outputs& outputs) {
    for (const Header& header : layout.headers()) {
        const std::string text = content(header);
        outputs.push_back({"sdk/qo/sdk/" + path(*header.definition) + ".h",
                           wrap(fill(typesHeaderText, {{"includes", includes(header, text)}, {"content", text}}))});
    }
}

}  // namespace idlgen
