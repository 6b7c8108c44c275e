/*
 * Writes the headers that an application includes: the defined types as plain C++, and for an
 * interface an abstract class, its listener and the manual for both. emitSdkHeaders goes through
 * the layout's headers; content groups the types by the definition they come from, typeText writes
 * each type, and interface puts operations, subscriptions and callbacks into one template. Who
 * serves the interface decides which of two manuals goes with it. The includes are found by
 * searching the finished text, so that text has to be complete before includes runs.
 */
#include "Emitters.h"
#include "Names.h"
#include "Text.h"

#include <algorithm>
#include <string_view>
#include <utility>

namespace idlgen {
namespace {

using Kind = TypeDefinition::Kind;

// The collection's name is part of the namespace, so Image of InfoTypes is reached as
// InfoTypes::Image, as fullName writes it, too.
constexpr std::string_view collectionText = R"(
${comment}
namespace qo::sdk::${package}::${name} {

${types}

}  // namespace qo::sdk::${package}::${name})";

// The class in detail holds what comes from the definition, and the class derived from it adds
// what interfaces have in common. Both have an IListener; the outer one derives from the inner one
// and hides its name, so an application overrides callbacks of both kinds in a single class. By
// default, drain runs on the thread that calls it until deliverNext returns false.
constexpr std::string_view interfaceText = R"(
namespace qo::sdk::${package} {
namespace detail {

/// The types, operations and attributes of ${name}.
/// Class ${name}, further down, explains how to use them.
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
    ${availableComment}
    virtual void onAvailable(${name}* /*source*/) {}

    ${unavailableComment}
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
    // Both manuals are initialized by position, so their texts must stay in the order of these
    // fields. Two swapped texts would still compile, as the fields have the same type.
    std::string_view usage;
    std::string_view operations;
    std::string_view attributes;
    // This is code with its comments already in place, unlike the other texts, which are turned
    // into comments when the interface is written.
    std::string_view management;
    std::string_view listener;
    std::string_view available;
    std::string_view unavailable;
    std::string_view drain;
};

// For interfaces that the business logic serves: the application calls them, and the library
// reports to the application's listener. These words end up in the generated header, so they are
// written for its readers and have to match what the library does.
constexpr Manual calledManual{
    R"(
Get an object from DuvodarUD::get${name}, add a listener, and wait for onAvailable.
Calls and subscriptions made while the interface is unavailable are dropped, and no callback follows. All functions
are thread-safe, and may be called from a callback.)",
    R"(
An operation returns immediately. Every listener then gets exactly one outcome, with the context that you passed:
on...Answered; on...Refused, which also reports an invalid result; or on...Released if the call ended without an
answer. There is no timeout. If the business logic doesn't answer, or its message isn't JSON that the library can
parse, the call is released only when the connection ends.)",
    R"(
After subscribe..., on...Changed reports each change of the attribute, but not its current value. The subscription
lasts until you unsubscribe, or until on...Closed reports that the business logic or the connection ended it. Renew
subscriptions in onAvailable. Don't renew directly from on...Closed: a business logic that doesn't know the
attribute closes it again, thousands of times a second.)",
    R"(
/// Removes all listeners, ends all subscriptions and frees the object. Don't use it afterwards.
/// Waits for a running callback, unless you deliver callbacks on your own thread (see IListener::drain).
virtual void release() {}

/// Adds a listener, which must stay alive until removeListener or release returns. Returns false if it is null or
/// was already added.
virtual bool addListener(IListener* listener) = 0;

/// Removes a listener and discards its queued callbacks. Returns false if it wasn't added.
/// Waits for a running callback, unless you deliver callbacks on your own thread (see IListener::drain).
virtual bool removeListener(IListener* listener) = 0;

/// Runs the listener's oldest queued callback on the calling thread. Returns true if more are queued.
virtual bool deliverNext(IListener* /*listener*/) { return false; })",
    R"(
Receives the callbacks of ${name}. Override those that you need.

Callbacks run one at a time and in order, on a thread of the library. They must not throw, and should return
quickly. While one runs, addListener, removeListener and release of the same object block on all other threads.)",
    R"(
Called when the interface becomes available. If it already is, addListener calls this before it returns, on the
caller's thread.)",
    "Called when the business logic withdraws the interface, or when the connection ends.",
    R"(
Called when this listener's queue of callbacks stops being empty. By default, it delivers them immediately.

To get the callbacks on your own thread, override this to wake that thread, and call deliverNext there until it
returns false. No lock is held during such a callback, so removeListener and release don't wait for it. Stop
that thread before you release the object or destroy the listener.)"};

// With a protected destructor, an application can't delete the object and has to call release. The
// text begins with an empty line to set itself apart from the functions above it; for implemented
// interfaces nothing is put in its place.
constexpr std::string_view calledDestructor = R"(

protected:
    ~${name}() = default;  // call release instead)";

// For interfaces that the application serves, where the roles are reversed: the application
// derives from the class, and the listener belongs to the library. The same template serves both
// cases, so the functions are the same and only their meaning and defaults differ, such as
// release, which is empty here.
constexpr Manual implementedManual{
    R"(
Implement this class and pass it to the SDK object's set${name}Implementation.
The library then calls addListener. Report to that listener from any thread, starting with onAvailable.)",
    R"(
The library calls one operation at a time. End each call exactly once, immediately or later, by calling the
listener's on...Answered, on...Refused or on...Released (no answer) with the context of the call. The context is an
opaque token: pass it back once, and never dereference it. Copy any argument that you need after returning.)",
    R"(
If an attribute has a current value, report it with on...Changed from inside subscribe..., because the library
ignores values that you reported before that. Then report each change until unsubscribe... is called: the library
keeps the last value, and sends it to a business logic that registers with "forceSend". It may call unsubscribe...
even after removeListener, or on your thread while you are calling onUnavailable.
To end the subscriptions, call onUnavailable: calling on...Closed does nothing.)",
    R"(
/// The library never calls this. You keep ownership of the implementation.
virtual void release() {}

/// Store the listener, and report to it until removeListener is called. The library ignores the result.
virtual bool addListener(IListener* listener) = 0;

/// End all calls that are still open, and don't use the listener after returning. The library ignores the result.
virtual bool removeListener(IListener* listener) = 0;

/// Override this only if you queue your reports and call the listener's drain. Make the next report, and return
/// true if more are queued.
virtual bool deliverNext(IListener* /*listener*/) { return false; })",
    R"(
The listener that an implementation of ${name} reports to.
The library implements it and passes it to addListener. All functions are thread-safe.)",
    "Call this when you are ready. Until then, no calls or subscriptions reach you.",
    "Call this to withdraw the interface until your next onAvailable. It ends all subscriptions.",
    "Calls the source's deliverNext until it returns false. You don't need it if you report directly."};

// This has its comment signs already, because it goes into the header without passing through
// commented.
constexpr std::string_view recordsNote =
    "// The structs in this header are aggregates. They have no constructors, so initialize them with braces.";

std::string record(const TypeDefinition& type, const Definition& where) {
    // Inside the struct, a member called like a type hides that type. Passing the members lets
    // shortNames pick a name that still works there.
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
        // A number is copied as it is written in the definition. Where there is none, nothing is
        // written and C++ counts on from the enumerator before.
        return commented(one.comment) + enumeratorName(one.name) + (one.number.empty() ? "" : " = " + one.number);
    };
    // A short enumeration goes on one line, for example "enum class Mode : std::int32_t { A, B = 5
    // };" with 44 characters. From 100 characters on, or with a line break in the text, as a
    // comment brings, it is written again below with one enumerator per line and a comma behind
    // the last.
    const std::string line = fill("enum class ${name} : std::int32_t { ${enumerators} };",
                                  {{"name", type.name}, {"enumerators", join(type.enumerators, ", ", text)}});
    if (line.size() < 100 && line.find('\n') == std::string::npos) {
        return line;
    }
    return fill("enum class ${name} : std::int32_t {\n    ${enumerators}\n};",
                {{"name", type.name}, {"enumerators", join(type.enumerators, ",\n", text) + ','}});
}

std::string variant(const TypeDefinition& type, const Definition& where) {
    // The names of the alternatives don't appear in the C++ type, so they can't hide anything and
    // no members are passed.
    const NameOf nameOf = shortNames(where, {});
    // The order of the types matters: it decides the index of an alternative and which one a
    // default-constructed variant holds. The list of names in the comment and the platform's
    // Alternatives follow the same order.
    return "using " + type.name + " = boost::variant<" +
           join(type.members, ", ", [&](const Member& member) { return cppType(member.type, nameOf); }) + ">;";
}

/// The comment of a variant, followed by the names of its alternatives, which C++ has no place for.
std::string variantComment(const TypeDefinition& type) {
    // Two alternatives can have the same C++ type, or types that say little about their use, so
    // the reader of the header needs these names.
    const std::string names = join(type.members, "\n", [](const Member& member) { return "- " + member.name; });
    return commented(joinTexts({type.comment, "Holds one of these, in the order of its types:", names}, "\n"));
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
    // The cases above return for each kind they name. This line gives the function a result for
    // any other value.
    return {};
}

/// The comment of an operation or attribute, with what is said about its members.
std::string memberComment(const std::string& comment, const std::vector<Member>& members) {
    // A parameter has no line of its own to carry a comment, so the comment moves up to the
    // function. "Starts the guidance." with a member route commented "Where to go." becomes two
    // lines, the second being "route: Where to go."
    const std::string details = join(members, "\n", [](const Member& member) {
        return member.comment.empty() ? "" : member.name + ": " + member.comment;
    });
    // The line break is only added between two parts that both exist. Callbacks pass an empty
    // comment and get the details alone.
    return commented(comment + (comment.empty() || details.empty() ? "" : "\n") + details);
}

std::string operation(const Operation& operation, const Definition& definition) {
    const NameOf nameOf = shortNames(definition, operation.arguments);
    // A comma follows each argument, not just those in between, because the context comes last in
    // any case. Without arguments, only "void* context" remains.
    const std::string parameters = join(operation.arguments, "", [&](const Member& member) {
        // The definition decides this for a whole interface: by value, a string argument is
        // "std::string name" instead of "const std::string& name". Results and attribute values
        // don't depend on it.
        return (definition.argumentsByValue ? cppType(member.type, nameOf) + ' ' + member.name
                                            : parameter(member, nameOf)) +
               ", ";
    });
    // An argument may itself be called "context", so the name of the last parameter depends on the
    // arguments.
    return memberComment(operation.comment, operation.arguments) + "virtual void " + operation.name + '(' + parameters +
           "void* " + contextName(operation.arguments) + ") = 0;";
}

std::string switches(const Attribute& attribute) {
    // Neither function takes a context. The values and the end of a subscription arrive through
    // the callbacks that changes() writes, so both have to build on the same attribute name.
    return fill("${comment}\nvirtual void subscribe${name}() = 0;\nvirtual void unsubscribe${name}() = 0;",
                {{"comment", commented(attribute.comment)}, {"name", attribute.name}});
}

std::string namedInComment(std::string parameter) {
    const std::size_t name = parameter.rfind(' ') + 1;
    return parameter.substr(0, name) + "/*" + parameter.substr(name) + "*/";
}

std::string outcomes(const Operation& operation, const Definition& definition) {
    const NameOf nameOf = shortNames(definition, operation.results);
    // Here the context comes first, so each result brings the comma in front of it. This is the
    // reverse of operation(), where the context is last.
    const std::string results = join(
        operation.results, "", [&](const Member& member) { return ", " + namedInComment(parameter(member, nameOf)); });
    // An operation without "refused with" still gets its Refused callback, but with the context
    // alone. The error isn't a member and has no name of its own, therefore no members are passed
    // to shortNames.
    const std::string error = join(operation.error, "", [&](const TypeUse& use) {
        return ", " + cppType(use, shortNames(definition, {})) + " /*error*/";
    });
    // The three callbacks are the possible outcomes of one call. Only Answered carries results, so
    // only there can a result's name clash with the context's.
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
    // There is no context in front or behind, so commas stand just between the values. An
    // attribute without members gives a callback without parameters.
    const std::string parameters =
        join(attribute.members, ", ", [&](const Member& member) { return namedInComment(parameter(member, nameOf)); });
    return fill(
        "${comment}\nvirtual void on${name}Changed(${parameters}) {}\nvirtual void on${name}Closed() {}",
        {{"comment", memberComment({}, attribute.members)}, {"name", attribute.name}, {"parameters", parameters}});
}

/// The definition's comment, followed by those sections of the manual that apply to the interface.
std::string interfaceComment(const Definition& definition, const Manual& manual) {
    // The placeholder for the name is filled in here, section by section. A section that doesn't
    // apply gives an empty text.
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
        join(definition.operations, "\n\n", [&](const Operation& one) { return operation(one, definition); });
    const std::string attributes = join(definition.attributes, "\n\n", switches);
    const std::string callbacks =
        join(definition.operations, "\n\n", [&](const Operation& one) { return outcomes(one, definition); });
    const std::string values =
        join(definition.attributes, "\n\n", [&](const Attribute& one) { return changes(one, definition); });
    // The server decides the direction: if it is the business logic, the application is the
    // caller; otherwise the application implements the class.
    const bool isCalled = definition.server == Server::BusinessLogic;
    const Manual& manual = isCalled ? calledManual : implementedManual;
    // The interface's own types go first into the class, ahead of the operations that use them.
    // The management text is put in as it is, not filled first, so its opening line break is cut
    // off with substr(1); it has to keep that line break, or its first character would be lost.
    return fill(interfaceText, {{"package", packageSpace(definition)},
                                {"name", definition.name},
                                {"members", joinTexts({types, operations, attributes}, "\n\n")},
                                {"callbacks", joinTexts({callbacks, values}, "\n\n")},
                                {"comment", interfaceComment(definition, manual)},
                                {"listenerComment", commented(fill(manual.listener, {{"name", definition.name}}))},
                                {"availableComment", commented(fill(manual.available, {}))},
                                {"unavailableComment", commented(fill(manual.unavailable, {}))},
                                {"drainComment", commented(fill(manual.drain, {}))},
                                {"management", manual.management.substr(1)},
                                {"destructor", isCalled ? fill(calledDestructor, {{"name", definition.name}}) : ""}});
}

/// The types of a header in their order, each run of one collection in its namespace; for an interface the interface.
std::string content(const Header& header) {
    // Collections from this header become blocks of their own, while an interface's types are
    // gathered in ownTypes, because they belong inside its class.
    std::vector<std::string> blocks;
    std::string ownTypes;
    std::string ownComment = commented(header.definition->comment);
    for (auto type = header.types.begin(); type != header.types.end();) {
        const Definition& home = *(*type)->home;
        // The end of the run is the first type with another home. The type at the start has this
        // home itself, so a run holds at least one type and the loop moves on.
        const auto end =
            std::find_if(type, header.types.end(), [&](const TypeDefinition* one) { return one->home != &home; });
        const std::string types =
            join(std::vector(type, end), "\n\n", [&](const TypeDefinition* one) { return typeText(*one, home); });
        // This has to happen before the continue below, or the loop would stay at the same run.
        // The texts of the run are finished by then.
        type = end;
        if (home.isInterface) {
            // An interface's types can come in several runs with collections in between. They are
            // joined here, since a class can't be reopened like a namespace.
            ownTypes += (ownTypes.empty() ? "" : "\n\n") + types;
            continue;
        }
        // For a run from another collection, readers would wonder why it isn't in the header of
        // its own name, so the reason replaces the collection's comment.
        std::string comment =
            "// Defined here because " + header.definition->name + " and " + home.name + " depend on each other.";
        if (&home == header.definition) {
            // The collection's comment goes to its first run, and later runs find it empty. With
            // the order A, B, A in the header of A, the first block has A's comment, the second
            // the reason for B, and the third no comment.
            comment = std::exchange(ownComment, {});
        }
        blocks.push_back(
            fill(collectionText,
                 {{"comment", comment}, {"package", packageSpace(home)}, {"name", home.name}, {"types", types}}));
    }
    // The interface comes after the collections' blocks, so its class can use their types. Its
    // comment isn't taken from ownComment: interfaceComment joins it with the manual.
    if (header.definition->isInterface) {
        blocks.push_back(interface(*header.definition, ownTypes));
    }
    return joinTexts(blocks, "\n\n");
}

std::string includes(const Header& header, const std::string& content) {
    // Searches the text that was generated, not the definitions. A mention in a comment counts,
    // too, and at worst brings an include that isn't needed.
    const auto ifUsed = [&](std::string_view name, const std::string& file) {
        return content.find(name) == std::string::npos ? "" : "#include <" + file + '>';
    };
    // Both searches are needed, because "std::uint32_t" doesn't contain "std::int". The type below
    // an enumeration counts as well, since it is written as std::int32_t.
    const bool hasIntegers =
        content.find("std::int") != std::string::npos || content.find("std::uint") != std::string::npos;
    // Sorted and without duplicates, so the output doesn't depend on the order in which the layout
    // lists them.
    std::set<std::string> own;
    for (const Definition* definition : header.includes) {
        own.insert("#include <qo/sdk/" + path(*definition) + ".h>");
    }
    const std::string standard = joinTexts({hasIntegers ? "#include <cstdint>" : "", ifUsed("std::map", "map"),
                                            ifUsed("std::string", "string"), ifUsed("std::vector", "vector")},
                                           "\n");
    // Three groups with an empty line between them: headers of the SDK, Boost, and the standard
    // library.
    return joinTexts(
        {joinTexts({own.begin(), own.end()}, "\n"), ifUsed("boost::variant", "boost/variant.hpp"), standard}, "\n\n");
}

}  // namespace

void emitSdkHeaders(const Layout& layout, Outputs& outputs) {
    for (const Header& header : layout.headers()) {
        // This looks at the types that the header really holds, including those taken over from
        // another collection. Arguments and results of operations don't count, because no struct
        // is written for them here.
        const bool hasRecords = std::any_of(header.types.begin(), header.types.end(),
                                            [](const TypeDefinition* type) { return type->kind == Kind::Record; });
        // The text has to be finished before the output is put together, since includes searches
        // it for the standard types that it uses.
        const std::string text = joinTexts({std::string(hasRecords ? recordsNote : ""), content(header)}, "\n\n");
        outputs.push_back({"sdk/qo/sdk/" + path(*header.definition) + ".h",
                           wrap(fill(typesHeaderText, {{"includes", includes(header, text)}, {"content", text}})),
                           header.definition});
    }
}

}  // namespace idlgen
