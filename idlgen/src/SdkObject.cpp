#include "Emitters.h"
#include "Names.h"
#include "Text.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <string_view>

namespace idlgen {
namespace {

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

/// The way to all interfaces, and to the start and stop of what is behind them.
///
/// A getter gives a new object each time, which the caller ends with its release; null while the interface isn't
/// deployed. A setter takes the application's implementation of an interface, which stays the application's, or null to
/// take it back; it is always true. Getters and setters may be called from any thread.
class __attribute__((visibility("default"))) DuvodarUD : public QoApplication {
public:
    ${getters}

    ${setters}

    /// Replaces the registry of log contexts of the whole process, until the next stop.
    virtual void setContextLogging(const boost::shared_ptr<::qo::base::log::IContextLogging>& registry) = 0;

protected:
    ~DuvodarUD() override = default;
};

class __attribute__((visibility("default"))) DuvodarUDClient : public DuvodarUD {
protected:
    ~DuvodarUDClient() override = default;
};

/// The object's own type, with what was added last.
class __attribute__((visibility("default"))) DuvodarUDImpl : public DuvodarUDClient {
public:
    /// The version of the library.
    virtual std::string getVersion() = 0;

    ${lateSetters}

protected:
    ~DuvodarUDImpl() override = default;
};

}  // namespace qo::sdk
)";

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

constexpr std::string_view interfacesText = R"(
#include "SdkInterfaces.h"

#include "Interfaces.h"

${includes}

namespace qo::sdk {
namespace {

${slots}

}  // namespace

const std::vector<ClientInterface>& clientInterfaces() {
    static const std::vector<ClientInterface> interfaces{
        ${clientInterfaces}
    };
    return interfaces;
}

const std::vector<ExtInterface>& extInterfaces() {
    static const std::vector<ExtInterface> interfaces{
        ${extInterfaces}
    };
    return interfaces;
}

${methods}

}  // namespace qo::sdk
)";

using Entries = std::vector<CatalogueEntry>;

template <class Condition>
Entries select(const Entries& entries, const Condition& condition) {
    Entries selected;
    std::copy_if(entries.begin(), entries.end(), std::back_inserter(selected), condition);
    return selected;
}

bool isCalled(const CatalogueEntry& entry) {
    return entry.server == Server::BusinessLogic;
}

/// The getter or setter of an interface, without its result: "getMap()"; and the result.
std::string signature(const CatalogueEntry& entry, const std::string& scope, const std::string& parameterName) {
    const std::string type = packageSpace(entry.package) + "::" + entry.name + '*';
    return isCalled(entry) ? type + ' ' + scope + "get" + entry.name + "()"
                           : "bool " + scope + "set" + entry.name + "Implementation(" + type + parameterName + ')';
}

std::string pureMethod(const CatalogueEntry& entry) {
    return "virtual " + signature(entry, "", " implementation") + " = 0;";
}

/// "namespace com::corvane::navigation { class Map; ... }", each package once.
std::string declarations(const Entries& entries) {
    std::vector<std::string> packages;
    for (const CatalogueEntry& entry : entries) {
        if (std::find(packages.begin(), packages.end(), entry.package) == packages.end()) {
            packages.push_back(entry.package);
        }
    }
    return join(packages, "\n", [&](const std::string& package) {
        const Entries own = select(entries, [&](const CatalogueEntry& entry) { return entry.package == package; });
        return fill(
            "namespace ${package} {\n${classes}\n}",
            {{"package", packageSpace(package)},
             {"classes", join(own, "\n", [](const CatalogueEntry& entry) { return "class " + entry.name + ';'; })}});
    });
}

std::string slotName(const CatalogueEntry& entry) {
    return "slotOf" + entry.name;
}

std::string slot(const CatalogueEntry& entry) {
    const std::string package = packageSpace(entry.package);
    return isCalled(entry) ? "ClientSlot " + slotName(entry) + ';'
                           : fill(
                                 "ImplementationSlot<${package}::${name}> ${slot}(iface::adaptor::fcallcpp::"
                                 "${package}::create${name}Facade);",
                                 {{"package", package}, {"name", entry.name}, {"slot", slotName(entry)}});
}

std::string tableLine(const CatalogueEntry& entry) {
    return fill(
        "{\"${name}\", typeid(iface::mgr::${package}::${name}), "
        "iface::adaptor::jsonws::${package}::${name}${role}, ${slot}},",
        {{"package", packageSpace(entry.package)},
         {"name", entry.name},
         {"role", isCalled(entry) ? "Facade" : "Provider"},
         {"slot", slotName(entry)}});
}

std::string includes(const Entries& defined) {
    std::set<std::string> lines;
    for (const CatalogueEntry& entry : defined) {
        const std::string file = path(entry.fullName());
        lines.insert("#include <qo/iface/adaptor/fcallcpp/" + file + (isCalled(entry) ? "Client.h>" : "Facade.h>"));
        lines.insert("#include <qo/iface/adaptor/jsonws/" + file + ".h>");
        lines.insert("#include <qo/iface/mgr/" + file + ".h>");
    }
    return joinTexts({lines.begin(), lines.end()}, "\n");
}

/// An interface without a definition has its place in the object, and nothing behind it.
std::string method(const CatalogueEntry& entry, bool isDefined) {
    const std::string package = packageSpace(entry.package);
    const std::string body = !isDefined        ? (isCalled(entry) ? "nullptr" : "true")
                             : isCalled(entry) ? slotName(entry) + ".open(iface::adaptor::fcallcpp::" + package +
                                                     "::create" + entry.name + "Client)"
                                               : slotName(entry) + ".set(implementation)";
    return signature(entry, "SdkInterfaces::", isDefined ? " implementation" : " /*implementation*/") +
           " {\n    return " + body + ";\n}";
}

}  // namespace

void emitSdkObject(const Model& model, Outputs& outputs) {
    const Entries& all = model.catalogue().entries;
    const auto isDefined = [&](const CatalogueEntry& entry) { return model.find(entry.fullName()) != nullptr; };
    const Entries called = select(all, isCalled);
    const Entries set = select(all, [](const CatalogueEntry& entry) { return !isCalled(entry) && !entry.isLate; });
    const Entries setLate = select(all, [](const CatalogueEntry& entry) { return !isCalled(entry) && entry.isLate; });
    const Entries defined = select(all, isDefined);

    outputs.push_back(
        {"sdk/qo/sdk/DuvodarUD.h", wrap(fill(headerText, {{"declarations", declarations(all)},
                                                          {"getters", join(called, "\n", pureMethod)},
                                                          {"setters", join(set, "\n", pureMethod)},
                                                          {"lateSetters", join(setLate, "\n", pureMethod)}}))});
    const std::string overrides = join(
        all, "\n", [](const CatalogueEntry& entry) { return signature(entry, "", " implementation") + " override;"; });
    outputs.push_back({"clientlib/SdkInterfaces.h", wrap(fill(interfacesHeaderText, {{"overrides", overrides}}))});

    const auto tableOf = [&](bool called) {
        return join(select(defined, [&](const CatalogueEntry& entry) { return isCalled(entry) == called; }), "\n",
                    tableLine);
    };
    outputs.push_back({"clientlib/SdkInterfaces.cpp",
                       wrap(fill(interfacesText, {{"includes", includes(defined)},
                                                  {"slots", join(defined, "\n", slot)},
                                                  {"clientInterfaces", tableOf(true)},
                                                  {"extInterfaces", tableOf(false)},
                                                  {"methods", join(all, "\n", [&](const CatalogueEntry& entry) {
                                                       return method(entry, isDefined(entry));
                                                   })}}))});
}

}  // namespace idlgen
