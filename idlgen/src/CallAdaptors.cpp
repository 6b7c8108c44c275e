/*
 * Writes the C++ sources that connect an interface to callers and implementations by plain
 * function calls, in two directions. emitCallAdaptors goes through the model's interfaces and adds
 * four outputs for each: a header and a source for a client, and a header and a source for a
 * facade. The sources come from client and facade, which turn operations and attributes into table
 * rows and methods and put them into the fixed templates below. The two mirror each other: a
 * client's methods start calls and its table names the listener's callbacks, while a facade's
 * table names the interface's methods and its class overrides the callbacks. Placeholders in a
 * template and the keys handed to fill have to agree by name.
 */
#include "Emitters.h"
#include "Names.h"
#include "Text.h"

#include <string_view>

namespace idlgen {
namespace {

// Both header templates are filled by the same lambda in emitCallAdaptors, which knows only path,
// package and name. Another placeholder needs an entry there. The function declared here is
// defined in clientText, so the two signatures have to change together.
constexpr std::string_view clientHeaderText = R"(
#pragma once

#include <qo/comm/DynamicProxy.h>
#include <qo/core/ResourcesBinder.h>
#include <qo/sdk/${path}.h>

namespace qo::iface::adaptor::fcallcpp::${package} {

/// Creates a ${name} object for the application, which ends it with release. Null if there is no memory.
sdk::${package}::${name}* create${name}Client(const comm::DynamicProxy& proxy, const core::ResourcesBinder& resources);

}  // namespace qo::iface::adaptor::fcallcpp::${package}
)";

// The order counts: the tables come before the constant that refers to them, and the constant
// before the class whose constructor takes it. The aliases are part of the contract with client
// and clientMethod, whose rows and methods say Listener, Records, Operation and Attribute without
// any qualification.
constexpr std::string_view clientText = R"(
#include <qo/iface/adaptor/fcallcpp/${path}Client.h>

#include <qo/iface/adaptor/fcallcpp/ClientObject.h>
#include <qo/iface/mgr/${path}.h>

namespace qo::iface::adaptor::fcallcpp::${package} {
namespace {

namespace types = sdk::${package};
using Sdk = sdk::${package}::${name};
using Listener = Sdk::IListener;
using Records = mgr::${package}::${name};
using Operation = Records::Operation;
using Attribute = Records::Attribute;

${tables}

constexpr ClientType type = clientType<Sdk>(Records::type, ${operations}, ${attributes});

class ${name}Client final : public ClientObject<Sdk> {
public:
    ${name}Client(const comm::DynamicProxy& proxy, const core::ResourcesBinder& resources)
        : ClientObject(type, proxy, resources) {}

    ${methods}
};

}  // namespace

Sdk* create${name}Client(const comm::DynamicProxy& proxy, const core::ResourcesBinder& resources) {
    return openClient<${name}Client>(proxy, resources);
}

}  // namespace qo::iface::adaptor::fcallcpp::${package}
)";

// The return type is the base class, so that the concrete facade can stay in the unnamed namespace
// of its source.
constexpr std::string_view facadeHeaderText = R"(
#pragma once

#include <qo/iface/adaptor/fcallcpp/ImplementationFacade.h>
#include <qo/sdk/${path}.h>

#include <memory>

namespace qo::iface::adaptor::fcallcpp::${package} {

/// Serves ${name} by an implementation in this process, attached with setListener.
std::shared_ptr<ImplementationFacade<sdk::${package}::${name}>> create${name}Facade(
    const core::ResourcesBinder& resources);

}  // namespace qo::iface::adaptor::fcallcpp::${package}
)";

// The counterpart of clientText. The constructor hands on the address of the type constant, which
// therefore has to stand at namespace scope and outlive every facade. No alias for the listener is
// needed, because the class overrides the callbacks itself.
constexpr std::string_view facadeText = R"(
#include <qo/iface/adaptor/fcallcpp/${path}Facade.h>

#include <qo/iface/mgr/${path}.h>

namespace qo::iface::adaptor::fcallcpp::${package} {
namespace {

namespace types = sdk::${package};
using Sdk = sdk::${package}::${name};
using Records = mgr::${package}::${name};
using Operation = Records::Operation;
using Attribute = Records::Attribute;

${tables}

constexpr FacadeType type = facadeType<Sdk>(${operations}, ${attributes});

class ${name}Facade final : public ImplementationFacade<Sdk> {
public:
    explicit ${name}Facade(const core::ResourcesBinder& resources)
        : ImplementationFacade(Records::type, &type, resources) {}

    ${callbacks}
};

}  // namespace

std::shared_ptr<ImplementationFacade<Sdk>> create${name}Facade(const core::ResourcesBinder& resources) {
    return core::makeShared<${name}Facade>(resources.model, resources);
}

}  // namespace qo::iface::adaptor::fcallcpp::${package}
)";

/// ", name" for each member: what a method hands on.
std::string handedOn(const std::vector<Member>& members) {
    // The comma leads, so the text can follow a fixed argument and vanishes with an empty list:
    // members a and b give ", a, b", no members give "".
    return join(members, "", [](const Member& member) { return ", " + member.name; });
}

// Builds one method of the client class. An operation Start with the argument speed becomes
// Start(... speed, void* context), whose body hands on Operation::Start, context, speed. The
// context comes last in the signature but before the arguments in the call. Its name is chosen
// from the argument list, and the model reports an argument that has the same name.
std::string clientMethod(const Definition& interface, const Operation& operation) {
    const NameOf nameOf = adaptorNames(interface);
    const std::string context = contextName(operation.arguments);
    // Each argument brings its own trailing comma, since the context always follows; without
    // arguments only the context is left. The generated method is an override, so its parameters
    // have to be spelt as in the SDK class, and an interface with arguments by value needs the
    // bare type here.
    const std::string arguments = join(operation.arguments, "", [&](const Member& member) {
        return (interface.argumentsByValue ? cppType(member.type, nameOf) + ' ' + member.name
                                           : parameter(member, nameOf)) +
               ", ";
    });
    return fill(
        "void ${name}(${arguments}void* ${context}) override {\n"
        "    this->call<Records::${name}Arg>(Operation::${name}, ${context}${handedOn});\n"
        "}",
        {{"name", operation.name},
         {"arguments", arguments},
         {"context", context},
         {"handedOn", handedOn(operation.arguments)}});
}

// Builds the client's source: a table row for each operation and attribute, then the methods that
// start calls and subscriptions.
std::string client(const Definition& interface) {
    const NameOf nameOf = adaptorNames(interface);
    const std::string operations = join(interface.operations, "\n", [&](const Operation& operation) {
        // An operation has one error type or none, so this is either ", Type" as a last template
        // argument or nothing at all.
        const std::string error =
            join(operation.error, "", [&](const TypeUse& use) { return ", " + cppType(use, nameOf); });
        // Records are named after the operation, callbacks after its callback text, and the two
        // can differ. An operation Start that is called back as Begin gets StartRes together with
        // BeginAnswered, BeginRefused and BeginReleased.
        return fill(
            "operation<Listener, Records::${name}Res, &Listener::${callback}Answered, "
            "&Listener::${callback}Refused, &Listener::${callback}Released${error}>(),",
            {{"name", operation.name}, {"callback", operation.callback}, {"error", error}});
    });
    const std::string attributes = join(interface.attributes, "\n", [](const Attribute& attribute) {
        return fill(
            "attribute<Listener, Records::${name}Status, &Listener::on${name}Changed, "
            "&Listener::on${name}Closed>(),",
            {{"name", attribute.name}});
    });
    const std::string calls = join(interface.operations, "\n",
                                   [&](const Operation& operation) { return clientMethod(interface, operation); });
    // These methods only choose the attribute and pass it to the base class's subscribe and
    // unsubscribe. An operation with one of those two names would hide the base class's function,
    // which is why the model reserves them.
    const std::string subscriptions = join(interface.attributes, "\n", [&](const Attribute& attribute) {
        return fill(
            "void subscribe${name}() override { subscribe(Attribute::${name}); }\n"
            "void unsubscribe${name}() override { unsubscribe(Attribute::${name}); }",
            {{"name", attribute.name}});
    });
    // C++ has no arrays of length zero, so an interface without operations or without attributes
    // passes nullptr in place of the table's name.
    return wrap(fill(clientText, {{"path", path(interface)},
                                  {"package", packageSpace(interface)},
                                  {"name", interface.name},
                                  {"tables", joinTexts({table("ClientType::Operation", "operations", operations),
                                                        table("ClientType::Attribute", "attributes", attributes)},
                                                       "\n\n")},
                                  {"operations", operations.empty() ? "nullptr" : "operations"},
                                  {"attributes", attributes.empty() ? "nullptr" : "attributes"},
                                  {"methods", joinTexts({calls, subscriptions}, "\n\n")}}));
}

// Builds the three overrides by which an implementation reports how an operation ended. Answered
// passes the results on as the operation's Res record, Refused passes the error if there is one,
// and Released drops the call.
std::string facadeCallbacks(const Definition& interface, const Operation& operation) {
    const NameOf nameOf = adaptorNames(interface);
    // The context stands first in a callback, so here the commas lead, unlike in clientMethod.
    const std::string results =
        join(operation.results, "", [&](const Member& member) { return ", " + parameter(member, nameOf); });
    const std::string error =
        join(operation.error, "", [&](const TypeUse& use) { return ", " + cppType(use, nameOf) + " error"; });
    // Only Answered has parameters named by the definition, so only there the context's name has
    // to be chosen to suit them. Refused has at most the fixed name error beside it, and Released
    // has nothing.
    return fill(
        "void ${callback}Answered(void* ${context}${results}) override {\n"
        "    this->answer<Records::${name}Res>(Operation::${name}, ${context}${handedOn});\n"
        "}\n"
        "void ${callback}Refused(void* context${error}) override {\n"
        "    this->refuse(Operation::${name}, context${handedError});\n"
        "}\n"
        "void ${callback}Released(void* context) override { this->drop(Operation::${name}, context); }",
        {{"name", operation.name},
         {"callback", operation.callback},
         {"context", contextName(operation.results)},
         {"results", results},
         {"handedOn", handedOn(operation.results)},
         {"error", error},
         {"handedError", error.empty() ? "" : ", error"}});
}

// Builds the facade's source. Its table leads from an incoming operation to the implementation's
// method, and its callbacks lead back.
std::string facade(const Definition& interface) {
    const NameOf nameOf = adaptorNames(interface);
    // A row needs no result or error type, since outcomes return through the overrides from
    // facadeCallbacks.
    const std::string operations = join(interface.operations, "\n", [](const Operation& operation) {
        return fill("forward<Sdk, Records::${name}Arg, &Sdk::${name}>(),", {{"name", operation.name}});
    });
    const std::string attributes = join(interface.attributes, "\n", [](const Attribute& attribute) {
        return fill("switches<Sdk, &Sdk::subscribe${name}, &Sdk::unsubscribe${name}>(),", {{"name", attribute.name}});
    });
    const std::string outcomes =
        join(interface.operations, "\n\n", [&](const Operation& one) { return facadeCallbacks(interface, one); });
    // A change has no context, so the parameters are separated by plain commas, while the
    // handed-on names still lead with one because the attribute precedes them. With members speed
    // and limit the call ends in "Attribute::Name, speed, limit".
    const std::string changes = join(interface.attributes, "\n", [&](const Attribute& attribute) {
        return fill(
            "void on${name}Changed(${parameters}) override {\n"
            "    this->changed<Records::${name}Status>(Attribute::${name}${handedOn});\n"
            "}",
            {{"name", attribute.name},
             {"parameters", join(attribute.members, ", ", [&](const Member& one) { return parameter(one, nameOf); })},
             {"handedOn", handedOn(attribute.members)}});
    });
    return wrap(fill(facadeText, {{"path", path(interface)},
                                  {"package", packageSpace(interface)},
                                  {"name", interface.name},
                                  {"tables", joinTexts({table("FacadeType::Operation", "operations", operations),
                                                        table("FacadeType::Attribute", "attributes", attributes)},
                                                       "\n\n")},
                                  {"operations", operations.empty() ? "nullptr" : "operations"},
                                  {"attributes", attributes.empty() ? "nullptr" : "attributes"},
                                  {"callbacks", joinTexts({outcomes, changes}, "\n\n")}}));
}

}  // namespace

// Adds the four files of each interface; collections of types have nothing to call and are
// skipped. The outputs keep pointers to the definitions, so the model has to outlive them.
void emitCallAdaptors(const Model& model, Outputs& outputs) {
    for (const Definition& definition : model.definitions()) {
        if (!definition.isInterface) {
            continue;
        }
        const auto header = [&](std::string_view text) {
            return wrap(fill(
                text, {{"path", path(definition)}, {"package", packageSpace(definition)}, {"name", definition.name}}));
        };
        // Headers go below a folder whose inner path repeats the one in the templates' #include
        // lines, so that fcallcpp/ can serve as the include folder. The sources stand beside it by
        // their own path. A change here has to be made in the templates, too.
        const std::string headers = "fcallcpp/qo/iface/adaptor/fcallcpp/" + path(definition);
        outputs.push_back({headers + "Client.h", header(clientHeaderText), &definition});
        outputs.push_back({headers + "Facade.h", header(facadeHeaderText), &definition});
        outputs.push_back({"fcallcpp/" + path(definition) + "Client.cpp", client(definition), &definition});
        outputs.push_back({"fcallcpp/" + path(definition) + "Facade.cpp", facade(definition), &definition});
    }
}

}  // namespace idlgen
