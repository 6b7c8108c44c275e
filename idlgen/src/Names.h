#pragma once

#include "Definition.h"

#include <functional>
#include <string>
#include <vector>

namespace idlgen {

// How things of the definitions are called in C++.

/// Gives a defined type its name at the place that is being written.
using NameOf = std::function<std::string(const TypeDefinition&)>;

/// "std::vector<InfoTypes::Image>"
std::string cppType(const TypeUse& use, const NameOf& nameOf);

/// "const std::string& name" or "std::uint32_t name"
std::string parameter(const Member& member, const NameOf& nameOf);

/// What a member starts with: " = 0", " = ImageType::UNDEFINED", or nothing where the type sees to it.
std::string initialValue(const Member& member, const NameOf& nameOf);

/// An enumerator's name in C++: its own, or "NO_DATA_" where a common header has a macro of that name.
std::string enumeratorName(const std::string& name);

/// "com::corvane::navigation"
std::string packageSpace(const std::string& package);
std::string packageSpace(const Definition& definition);

/// "com/corvane/navigation/Lifecycle"
std::string path(const std::string& fullName);
std::string path(const Definition& definition);

/// A type's name from anywhere on the platform's side: "sdk::com::corvane::navigation::InfoTypes::Image"
std::string fullName(const TypeDefinition& type);

/// The same for the adaptors of an interface, which call its records Records and the application's side of its package
/// types.
NameOf adaptorNames(const Definition& interface);

/// A type's name inside the header of the application's side that defines it or uses it: as short as a reader would
/// write it. Members hide what is called like them, therefore they have to be known.
NameOf shortNames(const Definition& where, const std::vector<Member>& members);

/// A constant table, "constexpr <type> <name>[] = {...};", or nothing without lines, which C++ has no array for.
std::string table(const std::string& type, const std::string& name, const std::string& lines);

/// The name of the void* that comes with every call and goes back with its outcome: "context", unless a member has it.
std::string contextName(const std::vector<Member>& members);

}  // namespace idlgen
