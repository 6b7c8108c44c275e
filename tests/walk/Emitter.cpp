// Writes the classes and tables that Side.h describes, or the table that Relay.h describes:
//     walk_emitter sides|relays <output> <catalogue> <definitions...>

#include <Model.h>
#include <Names.h>
#include <Reader.h>
#include <Text.h>

#include <fstream>
#include <iostream>
#include <iterator>

namespace {

using namespace idlgen;

// Frame of the source that sidesSource() fills. The classes stay in an unnamed namespace, and
// other sources reach them only through definitions(), whose entries carry create<T> as a plain
// function pointer. Whoever calls create() gets a bare pointer and owns the object.
constexpr std::string_view sidesText = R"(
// Made by tests/walk/Emitter.cpp from all definitions.
#include "Side.h"

${includes}

namespace walk {
namespace {

namespace sdk = qo::sdk;

${sides}

template <class T>
Side* create() {
    return new T;
}

}  // namespace

const std::vector<Definition>& definitions() {
    static const std::vector<Definition> all{
        ${definitions}
    };
    return all;
}

}  // namespace walk
)";

// One table and one class for each interface. The table lists the functions of both directions;
// the class overrides those that it receives and has a case for those that it sends. A function's
// position in the table is also its case label and the number given to hear(), so the three must
// be made from the same list. The parameters of call() may stay unused: an interface without
// operations has no case that needs the context.
constexpr std::string_view sideText = R"(
const Function functionsOf${name}[] = {
    ${table}
};

class ${name}Side final : public ${base}<sdk::${package}::${name}, &sdk::DuvodarUDImpl::${access}> {
public:
    ${name}Side() : ${base}(functionsOf${name}) {}

private:
    ${overrides}

    void call(int function, [[maybe_unused]] void* context, [[maybe_unused]] const Field* arguments) override {
        switch (function) {
            ${cases}
        }
    }
};)";

// Frame of the source that relaysSource() fills. All that it defines is one function with a static
// list, built when it is first called.
constexpr std::string_view relaysText = R"(
// Made by tests/walk/Emitter.cpp from all definitions.
#include "Relay.h"

${includes}

namespace walk {

namespace fcallcpp = qo::iface::adaptor::fcallcpp;

const std::vector<Relay>& relays() {
    static const std::vector<Relay> all{
        ${relays}
    };
    return all;
}

}  // namespace walk
)";

constexpr std::string_view relayIncludesText = R"(
#include <qo/iface/adaptor/fcallcpp/${path}Client.h>
#include <qo/iface/adaptor/fcallcpp/${path}Facade.h>
#include <qo/iface/adaptor/jsonws/${path}.h>)";

// The two creating functions are template arguments of joinCalls, so each interface gets an
// instance of its own, which fits in the table as a plain function. The comma at the end lets
// entries follow each other; C++ allows one after the last, too.
constexpr std::string_view relayText = R"(
{jsonws::${package}::${name}Provider,
 jsonws::${package}::${name}Facade,
 joinCalls<fcallcpp::${package}::create${name}Facade, fcallcpp::${package}::create${name}Client>},)";

/// A function of an interface or of its listener.
struct Function {
    // Where the generated function takes its `void* context`: calls have it last, their outcomes
    // first, and the functions of attributes not at all.
    enum Context { None, First, Last };

    // The name of a Role enumerator, written behind "Role::" in the table. For an attribute Level,
    // the role Changed goes with the member Level and the name onLevelChanged.
    std::string role;
    std::string member;
    std::string name;
    std::vector<Member> parameters;
    Context context;
    // True for what flows back to the user of the interface: outcomes, new values and the end of a
    // subscription.
    bool isOfListener;
};

// The order of this list numbers the functions, four for each operation and then four for each
// attribute. With two operations and one attribute, the operations take 0 to 7, and the
// attribute's Changed is number 10.
std::vector<Function> functionsOf(const Definition& interface) {
    std::vector<Function> functions;
    for (const Operation& operation : interface.operations) {
        // A refusal has one parameter at most, the operation's error. It is called "error" as in
        // the record that refusalOf() in Exchange.cpp describes, so that both sides use the same
        // name for it. Without an error type, the callback of the refusal has only its context.
        std::vector<Member> error(operation.error.size());
        if (!error.empty()) {
            error[0].name = "error";
            error[0].type = operation.error[0];
        }
        const auto addOutcome = [&](const std::string& role, const std::vector<Member>& parameters) {
            functions.push_back({role, operation.name, operation.callback + role, parameters, Function::First, true});
        };
        functions.push_back({"Call", operation.name, operation.name, operation.arguments, Function::Last, false});
        addOutcome("Answered", operation.results);
        addOutcome("Refused", error);
        addOutcome("Released", {});
    }
    for (const Attribute& attribute : interface.attributes) {
        const std::string& name = attribute.name;
        functions.push_back({"Subscribe", name, "subscribe" + name, {}, Function::None, false});
        functions.push_back({"Unsubscribe", name, "unsubscribe" + name, {}, Function::None, false});
        functions.push_back({"Changed", name, "on" + name + "Changed", attribute.members, Function::None, true});
        functions.push_back({"Closed", name, "on" + name + "Closed", {}, Function::None, true});
    }
    return functions;
}

/// A text for each parameter, made from its type and its number, and `context` where the function has one.
template <class MakeText>
std::string list(const Function& function, const std::string& context, const MakeText& makeText) {
    // Where the context doesn't belong at this end, an empty text holds its place. joinTexts has
    // to leave it out, or a stray comma would get into the generated code.
    std::vector<std::string> texts{function.context == Function::First ? context : ""};
    for (std::size_t index = 0; index < function.parameters.size(); ++index) {
        texts.push_back(makeText(function.parameters[index], std::to_string(index)));
    }
    texts.push_back(function.context == Function::Last ? context : "");
    return joinTexts(texts, ", ");
}

std::string tableLine(const Function& function) {
    // The table keeps the names from the definition, unlike the overrides, because they are what
    // is compared with the protocol. For onLevelClosed, which has no parameters, the line is
    // `{Role::Closed, "Level", {}},`.
    const std::string fields = join(function.parameters, ", ", [](const Member& member) {
        return "{\"" + member.name + "\", &mirror<" + cppType(member.type, fullName) + ">}";
    });
    return "{Role::" + function.role + ", \"" + function.member + "\", {" + fields + "}},";
}

std::string overrideLine(const Function& function, const std::string& number, bool isByValue) {
    const std::string parameters = list(function, "void* context", [&](Member member, const std::string& index) {
        // The member is a copy, so the new name stays local. Names such as p0 can't clash with
        // `context` or with a C++ keyword, whatever the definition calls its parameters.
        member.name = 'p' + index;
        // The signature has to match the SDK's virtual function exactly, or the `override` in the
        // generated line stops the build.
        return isByValue ? cppType(member.type, fullName) + ' ' + member.name : parameter(member, fullName);
    });
    const std::string addresses =
        list(function, "", [](const Member&, const std::string& index) { return "&p" + index; });
    // The context is an argument of its own and therefore not among the addresses. As number 3,
    // onLevelClosed becomes `void onLevelClosed() override { hear(3, nullptr, {}); }`. The
    // addresses are those of the override's own parameters, so they are valid only until it
    // returns.
    return "void " + function.name + '(' + parameters + ") override { hear(" + number + ", " +
           (function.context == Function::None ? "nullptr" : "context") + ", {" + addresses + "}); }";
}

std::string caseLine(const Function& function, const std::string& number) {
    // The arguments are read by position, so call() needs them in the order of the table's fields,
    // each with the type given there.
    const std::string arguments = list(function, "context", [](const Member& member, const std::string& index) {
        return "as<" + cppType(member.type, fullName) + ">(arguments[" + index + "])";
    });
    return "case " + number + ": return m_Library->" + function.name + '(' + arguments + ");";
}

std::string side(const Definition& interface) {
    // Decides the direction. If the business logic is the server, the side is a User, which calls
    // the interface and overrides its listener. Otherwise it is a Server, which overrides the
    // interface and calls the listener.
    const bool isCalled = interface.server == Server::BusinessLogic;
    std::vector<std::string> table;
    std::vector<std::string> overrides;
    std::vector<std::string> cases;
    for (const Function& function : functionsOf(interface)) {
        // Taken before the line is added, so it equals the line's index in the table.
        const std::string number = std::to_string(table.size());
        table.push_back(tableLine(function));
        // Each function lands in just one of the two lists. In a User, onLevelChanged becomes an
        // override and subscribeLevel a case; in a Server it is the other way round.
        if (function.isOfListener == isCalled) {
            // Passing by value is a property of the interface's own functions. Listener functions
            // take their parameters in the usual form.
            overrides.push_back(overrideLine(function, number, interface.argumentsByValue && !function.isOfListener));
        } else {
            cases.push_back(caseLine(function, number));
        }
    }
    return fill(sideText, {{"name", interface.name},
                           {"package", packageSpace(interface)},
                           {"base", isCalled ? "User" : "Server"},
                           {"access", isCalled ? "get" + interface.name : "set" + interface.name + "Implementation"},
                           {"table", joinTexts(table, "\n")},
                           {"overrides", joinTexts(overrides, "\n")},
                           {"cases", joinTexts(cases, "\n")}});
}

std::string sidesSource(const Model& model) {
    std::vector<std::string> includes;
    std::vector<std::string> sides;
    std::vector<std::string> definitions;
    for (const Definition& definition : model.definitions()) {
        if (definition.isInterface) {
            includes.push_back("#include <qo/iface/mgr/" + path(definition) + ".h>");
            sides.push_back(side(definition));
            // The generated names leave out the package, so two interfaces of the same name would
            // clash in the one source that holds them all. The text ends in a comma, as the
            // entries are joined by line breaks only.
            definitions.push_back(
                fill(R"({"${fullName}", ${isServed}, std::begin(${table}), std::end(${table}), create<${name}Side>},)",
                     {{"fullName", definition.fullName()},
                      {"isServed", definition.server == Server::Application ? "true" : "false"},
                      {"table", "functionsOf" + definition.name},
                      {"name", definition.name}}));
        }
    }
    return fill(sidesText, {{"includes", joinTexts(includes, "\n")},
                            {"sides", joinTexts(sides, "\n\n")},
                            {"definitions", joinTexts(definitions, "\n")}});
}

std::string relaysSource(const Model& model) {
    std::vector<std::string> includes;
    std::vector<std::string> relays;
    for (const Definition& definition : model.definitions()) {
        if (definition.isInterface) {
            includes.push_back(fill(relayIncludesText, {{"path", path(definition)}}));
            relays.push_back(fill(relayText, {{"package", packageSpace(definition)}, {"name", definition.name}}));
        }
    }
    return fill(relaysText, {{"includes", joinTexts(includes, "\n")}, {"relays", joinTexts(relays, "\n")}});
}

std::string readFile(const char* name) {
    // Binary mode keeps the line ends as they are on every platform.
    std::ifstream file(name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace

int main(int count, char** arguments) try {
    // Five counts the program's own name, the kind, the output, the catalogue and at least one
    // definition. With fewer, arguments[1] isn't read at all.
    const std::string_view kind = count < 5 ? "" : arguments[1];
    if (kind != "sides" && kind != "relays") {
        std::cerr << "usage: walk_emitter sides|relays <output> <catalogue> <definitions...>\n";
        return 2;
    }
    std::vector<Definition> definitions;
    for (int index = 4; index < count; ++index) {
        definitions.push_back(readDefinition(arguments[index], readFile(arguments[index])));
    }
    const Model model(std::move(definitions), readCatalogue(arguments[3], readFile(arguments[3])));
    if (!model.problems().empty()) {
        // Only the first problem is reported. The throw copies it, so it outlives the model, which
        // is destroyed on the way to the handler.
        throw model.problems().front();
    }
    // The whole text is made before the output is opened, so a Problem on the way leaves an
    // earlier output untouched.
    const std::string source = kind == "sides" ? sidesSource(model) : relaysSource(model);
    // Without the flush, a full disk might show only when the stream is destroyed, after its state
    // was tested.
    if (!(std::ofstream(arguments[2], std::ios::binary) << source << std::flush)) {
        std::cerr << "can't write " << arguments[2] << '\n';
        return 1;
    }
    return 0;
} catch (const Problem& problem) {
    // The form file:line: text is the one that build tools and editors recognise as the place of
    // an error.
    std::cerr << problem.file << ':' << problem.line << ": " << problem.text << '\n';
    return 1;
}
