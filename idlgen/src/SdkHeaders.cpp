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

/// The callbacks for the operations and attributes of ${name}.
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

${listenerComment}
class ${name}::IListener : public detail::I${name}::IListener {
public:
    virtual void onAvailable(${name}* /*source*/) {}
    virtual void onUnavailable(${name}* /*source*/) {}

    ${drainComment}
    virtual void drain(${name}* source) {
        while (source->deliverNext(this)) {
        }
    }
};

}  // namespace qo::sdk::${package})";

/// What the header of an interface says, depending on who serves it.
struct Manual {
    std::string_view usage;
    std::string_view operations;
    std::string_view attributes;
    std::string_view management;
    std::string_view listener;
    std::string_view drain;
};

constexpr Manual calledManual{
    R"(
Thread-safe. Call and subscribe from onAvailable on: while the interface is unavailable, nothing is sent and no
callback follows.)",
    R"(
A call returns at once. Its outcome reaches the listeners, with the context of the call: Answered; Refused; or
Released, when it ended without an answer.)",
    R"(
A subscriber gets the next change of an attribute, not its present value, and each change after it, until unsubscribe
or Closed. Renew subscriptions in onAvailable. Don't renew at once in Closed: a business logic that doesn't know the
attribute closes it again, thousands of times a second.)",
    R"(
/// Ends the object. Don't use it afterwards.
virtual void release() {}
/// Keep the listener alive until removeListener or release returns. False if it was added before.
virtual bool addListener(IListener* listener) = 0;
/// False if it wasn't added.
virtual bool removeListener(IListener* listener) = 0;
/// Runs the next callback that waits for the listener. True if more are waiting.
virtual bool deliverNext(IListener* /*listener*/) { return false; })",
    "Callbacks of ${name}. They come one at a time and in order. Override those that you need, and don't throw.",
    "Called when callbacks begin to wait. Delivers them at once; override it to call deliverNext on your own thread."};

constexpr std::string_view calledDestructor = R"(

protected:
    ~${name}() = default;  // release ends the object)";

constexpr Manual implementedManual{
    R"(
Implement this class and hand it to set${name}Implementation.
The library gives you a listener with addListener. Report to it from any thread, beginning with onAvailable.)",
    R"(
Operations are called one at a time. End each call once, at once or later: Answered, Refused or Released, with the
context that came with it. A context is good for that one outcome of that operation, and is no address.)",
    R"(
Between subscribe and unsubscribe, report each new value of the attribute. Expect unsubscribe also after
removeListener, and from inside your own call of onUnavailable, on that thread.)",
    R"(
/// The library never calls this: the implementation stays yours.
virtual void release() {}
/// Keep the listener, and report to it until removeListener. The library ignores the result.
virtual bool addListener(IListener* listener) = 0;
/// End all calls that are still open here, and don't use the listener after you return.
virtual bool removeListener(IListener* listener) = 0;
/// Only for an implementation that queues its reports and calls the listener's drain: make the next report, and
/// return true if more are waiting.
virtual bool deliverNext(IListener* /*listener*/) { return false; })",
    "The library's side of ${name}. Call these functions on the listener from addListener; don't override them.",
    "Calls the source's deliverNext until it returns false. An implementation that reports directly doesn't need it."};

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
        return commented(one.comment) + enumeratorName(one.name) + (one.number.empty() ? "" : " = " + one.number);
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
std::string interfaceComment(const Definition& definition, const Manual& manual) {
    const auto when = [&](bool isSo, std::string_view text) {
        return isSo ? fill(text, {{"name", definition.name}}) : std::string();
    };
    return commented(joinTexts(
        {definition.comment, when(true, manual.usage), when(!definition.operations.empty(), manual.operations),
         when(!definition.attributes.empty(), manual.attributes)},
        "\n\n"));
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
    const Manual& manual = isCalled ? calledManual : implementedManual;
    return fill(interfaceText, {{"package", packageSpace(definition)},
                                {"name", definition.name},
                                {"members", joinTexts({types, operations, attributes}, "\n\n")},
                                {"callbacks", joinTexts({callbacks, values}, "\n\n")},
                                {"comment", interfaceComment(definition, manual)},
                                {"listenerComment", commented(fill(manual.listener, {{"name", definition.name}}))},
                                {"drainComment", commented(manual.drain)},
                                {"management", manual.management.substr(1)},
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
        std::string comment =
            "// These types stand here because " + header.definition->name + " and " + home.name + " need each other.";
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
                           wrap(fill(typesHeaderText, {{"includes", includes(header, text)}, {"content", text}})),
                           header.definition});
    }
}

}  // namespace idlgen
