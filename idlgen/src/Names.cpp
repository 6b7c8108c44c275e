/*
 * Turns checked definitions into the pieces of C++ text that generated code is put together from:
 * type names, parameters, initial values, namespaces and paths. How a defined type is spelled
 * depends on where the name will stand, so cppType leaves that to a NameOf function, which
 * adaptorNames and shortNames build for two different places. Names are looked up without handling
 * failure, so the definitions must come from a Model whose problems() is empty.
 */
#include "Names.h"

#include "Model.h"
#include "Text.h"

#include <algorithm>
#include <set>

namespace idlgen {
namespace {

std::string replaced(std::string text, const std::string& from, const std::string& to) {
    // The search goes on behind the inserted text, so a replacement that contains the searched
    // text isn't replaced again. "a.b.c" becomes "a::b::c".
    for (std::size_t place = text.find(from); place != std::string::npos; place = text.find(from, place + to.size())) {
        text.replace(place, from.size(), to);
    }
    return text;
}

/// The scope of a definition's types within their package.
std::string scopeOf(const Definition& definition) {
    return definition.isInterface ? "detail::I" + definition.name : definition.name;
}

}  // namespace

// An alias keeps its own name here, as its definition is named and not its meaning. Arguments of
// lists and maps go through the same nameOf, at any depth.
std::string cppType(const TypeUse& use, const NameOf& nameOf) {
    if (use.definition != nullptr) {
        return nameOf(*use.definition);
    }
    const std::string arguments =
        join(use.arguments, ", ", [&](const TypeUse& argument) { return cppType(argument, nameOf); });
    return findLanguageType(use.name)->cppName + (arguments.empty() ? "" : '<' + arguments + '>');
}

std::string parameter(const Member& member, const NameOf& nameOf) {
    const std::string type = cppType(member.type, nameOf);
    return (isPlain(member.type) ? type + ' ' : "const " + type + "& ") + member.name;
}

std::string initialValue(const Member& member, const NameOf& nameOf) {
    if (isEnumeration(member.type)) {
        // The enumerators belong to the enumeration behind any aliases, while the qualifier below
        // may be the alias, which C++ accepts.
        const std::string& first = meaning(member.type).definition->enumerators.front().name;
        return " = " + cppType(member.type, nameOf) +
               "::" + enumeratorName(member.initial.empty() ? first : member.initial);
    }
    if (!isPlain(member.type)) {
        return "";
    }
    return meaning(member.type).name == "bool" ? " = false" : " = 0";
}

std::string enumeratorName(const std::string& name) {
    static const std::set<std::string> macros{
        "HOST_NOT_FOUND",
        "NO_ADDRESS",
        "NO_DATA",
        "NO_RECOVERY",
        "TRY_AGAIN",  // netdb.h
        "ADD",
        "DELETE",
        "NOERROR",
        "QUERY",
        "REFUSED",
        "STATUS",  // resolv.h
        "COMPLETE",
        "CONTINUE",
        "ERROR",  // arpa/ftp.h
        "ERR",
        "FALSE",
        "OK",
        "TRUE",   // curses.h
        "EMPTY",  // utmp.h
        "EOF",
        "INFINITY",
        "NAN",
        "NULL",  // the C library
        "DEBUG",
        "NDEBUG",  // command lines of compilers
    };
    // The preprocessor replaces macros without regard to scopes, so even a qualified enumerator
    // would break: ERROR becomes ERROR_. Declarations and uses must both go through here to agree.
    return macros.count(name) == 0 ? name : name + '_';
}

std::string packageSpace(const std::string& package) {
    return replaced(package, ".", "::");
}

std::string packageSpace(const Definition& definition) {
    return packageSpace(definition.package);
}

std::string path(const std::string& fullName) {
    return replaced(fullName, ".", "/");
}

std::string path(const Definition& definition) {
    return path(definition.fullName());
}

std::string fullName(const TypeDefinition& type) {
    return "sdk::" + packageSpace(*type.home) + "::" + scopeOf(*type.home) + "::" + type.name;
}

// The result refers to the interface, which must outlive it. Homes are compared by address, so a
// copy of the definition wouldn't match.
NameOf adaptorNames(const Definition& interface) {
    return [&interface](const TypeDefinition& type) {
        if (type.home == &interface) {
            return "Records::" + (type.platformName.empty() ? type.name : type.platformName);
        }
        return type.home->package == interface.package ? "types::" + scopeOf(*type.home) + "::" + type.name
                                                       : fullName(type);
    };
}

// Keeps a reference to the definition but a copy of the members, so only the definition must
// outlive the result.
NameOf shortNames(const Definition& where, const std::vector<Member>& members) {
    return [&where, members](const TypeDefinition& type) {
        const auto isHidden = [&](const std::string& name) {
            // Lookup starts with the first part of a name, so only that can be hidden: for
            // "detail::IFoo::Bar" it is "detail".
            const auto hides = [first = name.substr(0, name.find(':'))](const auto& named) {
                return named.name == first;
            };
            // The definition's own types count only against a scoped name, since an unscoped one
            // would otherwise be hidden by itself.
            return std::any_of(members.begin(), members.end(), hides) ||
                   (name != type.name && std::any_of(where.types.begin(), where.types.end(), hides));
        };
        const std::string scoped = scopeOf(*type.home) + "::" + type.name;
        if (type.home == &where && !isHidden(type.name)) {
            return type.name;
        }
        // The leading :: starts lookup in the global namespace, where neither members nor nearby
        // types can interfere.
        return type.home->package == where.package && !isHidden(scoped) ? scoped : "::qo::" + fullName(type);
    };
}

std::string table(const std::string& type, const std::string& name, const std::string& lines) {
    // C++ has no arrays of size zero, so without lines there is no table at all, and code that
    // uses its name must be left out too.
    return lines.empty() ? ""
                         : fill("constexpr ${type} ${name}[] = {\n    ${lines}\n};",
                                {{"type", type}, {"name", name}, {"lines", lines}});
}

std::string contextName(const std::vector<Member>& members) {
    const bool isTaken =
        std::any_of(members.begin(), members.end(), [](const Member& member) { return member.name == "context"; });
    return isTaken ? "callContext" : "context";
}

}  // namespace idlgen
