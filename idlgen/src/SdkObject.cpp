/*
 * Turns the catalogue of interfaces into the SDK object's public header and into the header and
 * source of the class that implements its getters and setters. Small functions each make the text
 * for one entry, join strings these together, fill puts them into the three templates, and wrap
 * breaks the long lines last. Entries whose server is the business logic get a getter and a client
 * slot, the others a setter and an implementation slot. The pieces meet only in the generated
 * code, so the names they build have to agree.
 */
#include "Emitters.h"
#include "Names.h"
#include "Text.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <string_view>

namespace idlgen {
namespace {

// The raw string ends at the first closing bracket followed by a double quote, so the text must
// not contain that pair. Keep its comment lines within 120 columns, as wrap could break a longer
// one and leave the rest without its slashes. Virtual methods take their vtable places in the
// order they are declared, so moving a place or a method here changes the binary interface.
constexpr std::string_view headerText = R"(
#pragma once

#include <qo/sdk/QoApplication.h>

#include <boost/shared_ptr.hpp>

#include <string>

namespace qo::base::log {
class IContextLogging;
}

namespace qo::sdk {

${declarations}

/// The SDK object. It starts and stops the library, and gives access to the interfaces. Get it from
/// qo_sdk_createDuvodarUDClient (see createDuvodarUD.h). The getters and setters are thread-safe.
///
/// Each call of a getter returns a new object, which you must free by calling its release. The object stays valid
/// until then, but after stop it is permanently unavailable. A getter returns null if the library isn't started, or if
/// the deploy script doesn't list the interface.
///
/// A setter attaches your implementation of an interface, before or after start. Keep the implementation alive until
/// you detach it by passing null; stop doesn't make the library forget it. If you set another while one is attached,
/// it is only stored, and used from the next start; this is logged as an error. A setter returns true, unless you call
/// it from inside a function of that interface's implementation, where it does nothing and returns false. Further
/// setters are in DuvodarUDImpl.
class __attribute__((visibility("default"))) DuvodarUD : public QoApplication {
public:
    ${getters}

    ${setters}

    /// Replaces the process-wide registry of log contexts until the next stop. See qo/base/log/IContextLogging.h.
    virtual void setContextLogging(const boost::shared_ptr<::qo::base::log::IContextLogging>& registry) = 0;

protected:
    ~DuvodarUD() override = default;
};

/// Adds nothing. It is kept for binary compatibility.
class __attribute__((visibility("default"))) DuvodarUDClient : public DuvodarUD {
protected:
    ~DuvodarUDClient() override = default;
};

/// The full type of the SDK object, as the create functions return it.
class __attribute__((visibility("default"))) DuvodarUDImpl : public DuvodarUDClient {
public:
    /// Returns the version of the library.
    virtual std::string getVersion() = 0;

    ${lateSetters}

protected:
    ~DuvodarUDImpl() override = default;
};

}  // namespace qo::sdk
)";

// The class stays abstract: getVersion and setContextLogging are pure in the public header and get
// no override here, so a further class has to supply them.
constexpr std::string_view interfacesHeaderText = R"(
#pragma once

#include <qo/sdk/DuvodarUD.h>

namespace qo::sdk {

/// The getters and setters of the SDK object, one for each interface of the catalogue.
class SdkInterfaces : public DuvodarUDImpl {
public:
    ${overrides}
};

}  // namespace qo::sdk
)";

// The slots come first because both the tables and the methods refer to them by name. Each table
// is built at the first call of its function.
constexpr std::string_view interfacesText = R"(
#include "SdkInterfaces.h"

#include "Interfaces.h"

${includes}

namespace qo::sdk {
namespace {

// The slots and their tables are never destroyed: a static destructor of the application may still call stop.
${slots}

}  // namespace

const std::vector<ClientInterface>& clientInterfaces() {
    static const auto& interfaces = *new std::vector<ClientInterface>{
        ${clientInterfaces}
    };
    return interfaces;
}

const std::vector<ExtInterface>& extInterfaces() {
    static const auto& interfaces = *new std::vector<ExtInterface>{
        ${extInterfaces}
    };
    return interfaces;
}

${methods}

}  // namespace qo::sdk
)";

using Entries = std::vector<CatalogueEntry>;

// Keeps the order of the catalogue, which thereby becomes the order of the generated declarations.
template <class Condition>
Entries select(const Entries& entries, const Condition& condition) {
    Entries selected;
    std::copy_if(entries.begin(), entries.end(), std::back_inserter(selected), condition);
    return selected;
}

// Decides between getter and setter for the whole file. Slot type, table, includes and method body
// all follow from it, so they can't disagree about an entry.
bool isCalled(const CatalogueEntry& entry) {
    return entry.server == Server::BusinessLogic;
}

/// The getter or setter of an interface: "com::corvane::navigation::Map* getMap()"
std::string signature(const CatalogueEntry& entry, const std::string& scope) {
    // Declarations pass an empty scope and definitions pass "SdkInterfaces::", so that pure
    // method, override and definition share one spelling. An entry Map that isn't called gives
    // "bool setMapImplementation(com::corvane::navigation::Map* implementation)".
    const std::string type = packageSpace(entry.package) + "::" + entry.name + '*';
    return isCalled(entry) ? type + ' ' + scope + "get" + entry.name + "()"
                           : "bool " + scope + "set" + entry.name + "Implementation(" + type + " implementation)";
}

std::string pureMethod(const CatalogueEntry& entry) {
    return "virtual " + signature(entry, "") + " = 0;";
}

/// "namespace com::corvane::navigation { class Map; ... }", each package once.
std::string declarations(const Entries& entries) {
    // A vector with a search, rather than a set, keeps the packages in the order in which the
    // catalogue first names them.
    std::vector<std::string> packages;
    for (const CatalogueEntry& entry : entries) {
        if (std::find(packages.begin(), packages.end(), entry.package) == packages.end()) {
            packages.push_back(entry.package);
        }
    }
    return join(packages, "\n", [&](const std::string& package) {
        // Searches all entries again, so a package whose entries are scattered over the catalogue
        // still gets a single namespace block.
        const Entries own = select(entries, [&](const CatalogueEntry& entry) { return entry.package == package; });
        return fill(
            "namespace ${package} {\n${classes}\n}",
            {{"package", packageSpace(package)},
             {"classes", join(own, "\n", [](const CatalogueEntry& entry) { return "class " + entry.name + ';'; })}});
    });
}

// Used by slot, tableLine and method, which must name the same variable. The package isn't part of
// it, so interface names have to be unique across packages.
std::string slotName(const CatalogueEntry& entry) {
    return "slotOf" + entry.name;
}

// A client slot is made without arguments and gets its create function later, in the getter's call
// of open. An implementation slot needs its type and its facade function from the start.
std::string slot(const CatalogueEntry& entry) {
    const std::string package = packageSpace(entry.package);
    return isCalled(entry) ? "auto& " + slotName(entry) + " = *new ClientSlot;"
                           : fill(
                                 "auto& ${slot} = *new ImplementationSlot<${package}::${name}>"
                                 "(iface::mgr::${package}::${name}::type, iface::adaptor::fcallcpp::"
                                 "${package}::create${name}Facade);",
                                 {{"package", package}, {"name", entry.name}, {"slot", slotName(entry)}});
}

// The closing comma belongs to the line, so the lines can be joined by line breaks alone; C++
// accepts it behind the last element too. The role is the counterpart of the one in includes: a
// called entry has a Client in fcallcpp and a Facade in jsonws.
std::string tableLine(const CatalogueEntry& entry) {
    return fill(
        "{\"${name}\", typeid(iface::mgr::${package}::${name}), "
        "iface::adaptor::jsonws::${package}::${name}${role}, ${slot}},",
        {{"package", packageSpace(entry.package)},
         {"name", entry.name},
         {"role", isCalled(entry) ? "Facade" : "Provider"},
         {"slot", slotName(entry)}});
}

std::string includes(const Entries& entries) {
    // The set sorts the lines and drops repeated ones, so the order of the catalogue doesn't
    // affect the includes.
    std::set<std::string> lines;
    for (const CatalogueEntry& entry : entries) {
        const std::string file = path(entry.fullName());
        lines.insert("#include <qo/iface/adaptor/fcallcpp/" + file + (isCalled(entry) ? "Client.h>" : "Facade.h>"));
        lines.insert("#include <qo/iface/adaptor/jsonws/" + file + ".h>");
        lines.insert("#include <qo/iface/mgr/" + file + ".h>");
    }
    return joinTexts({lines.begin(), lines.end()}, "\n");
}

// For a called entry Map the body is "return slotOfMap.open(...createMapClient);", for another one
// "return slotOfMap.set(implementation);".
std::string method(const CatalogueEntry& entry) {
    const std::string body = isCalled(entry)
                                 ? slotName(entry) + ".open(iface::adaptor::fcallcpp::" + packageSpace(entry.package) +
                                       "::create" + entry.name + "Client)"
                                 : slotName(entry) + ".set(implementation)";
    return signature(entry, "SdkInterfaces::") + " {\n    return " + body + ";\n}";
}

}  // namespace

void emitSdkObject(const Model& model, Outputs& outputs) {
    const Entries& all = model.catalogue().entries;
    const Entries called = select(all, isCalled);
    const Entries set = select(all, [](const CatalogueEntry& entry) { return !isCalled(entry) && !entry.isLate; });
    // Late setters go into DuvodarUDImpl, behind the methods of its base classes, so adding one at
    // the end of the catalogue moves no existing virtual method. The flag has no effect on a
    // called entry: its getter goes into DuvodarUD regardless.
    const Entries setLate = select(all, [](const CatalogueEntry& entry) { return !isCalled(entry) && entry.isLate; });

    outputs.push_back({"sdk/qo/sdk/DuvodarUD.h",
                       wrap(fill(headerText, {{"declarations", declarations(all)},
                                              {"getters", join(called, "\n", pureMethod)},
                                              {"setters", join(set, "\n", pureMethod)},
                                              {"lateSetters", join(setLate, "\n", pureMethod)}})),
                       nullptr});
    // The order is free here, since an override takes the vtable place of the method it overrides.
    const std::string overrides =
        join(all, "\n", [](const CatalogueEntry& entry) { return signature(entry, "") + " override;"; });
    outputs.push_back(
        {"clientlib/SdkInterfaces.h", wrap(fill(interfacesHeaderText, {{"overrides", overrides}})), nullptr});

    // The parameter hides the list of the same name outside: true selects the entries with
    // getters, false those with setters.
    const auto tableOf = [&](bool called) {
        return join(select(all, [&](const CatalogueEntry& entry) { return isCalled(entry) == called; }), "\n",
                    tableLine);
    };
    outputs.push_back({"clientlib/SdkInterfaces.cpp",
                       wrap(fill(interfacesText, {{"includes", includes(all)},
                                                  {"slots", join(all, "\n", slot)},
                                                  {"clientInterfaces", tableOf(true)},
                                                  {"extInterfaces", tableOf(false)},
                                                  {"methods", join(all, "\n", method)}})),
                       nullptr});
}

}  // namespace idlgen
