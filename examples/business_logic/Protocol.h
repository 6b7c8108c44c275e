#pragma once

#include <json/value.h>

#include <string>
#include <vector>

// What the business logic knows of the wire: the files under protocol/, which are built into the program. They are
// written apart from the library's definitions, so that a mistake in either shows as a difference.
//
// Nothing here changes or goes once it has been read; all may be used from any thread.
namespace sample {

struct Type;

struct Member {
    std::string name;
    const Type* type;  // lives as long as the process
};

struct Type {
    enum Kind { Bool, Signed, Unsigned, Real, String, List, Map, Record, Enumeration, Variant };

    Kind kind = Record;
    std::string name;  // "uint32", "list<InfoTypes::Image>"; empty for arguments, results and statuses
    int bits = 0;      // of a number

    /// In their order: the members of a record, the alternatives of a variant, the element of a list, or the key and
    /// the value of a map.
    std::vector<Member> members;
    std::vector<std::string> enumerators;
};

struct Operation {
    std::string name;
    Type args;
    Type result;
    const Type* error = nullptr;  // what a refusal carries, if anything; lives as long as the process
};

struct Attribute {
    std::string name;
    Type status;
};

struct Interface {
    std::string name;  // "com.corvane.navigation.Lifecycle"
    bool isServedByApplication = false;
    std::vector<Operation> operations;
    std::vector<Attribute> attributes;
};

/// All interfaces. Throws for a mistake in the files.
const std::vector<Interface>& protocol();

/// Null for a name that the protocol doesn't have. Operations and attributes go by their names on the wire:
/// "com.corvane.navigation.Lifecycle.Stop".
const Interface* findInterface(const std::string& name);
const Operation* findOperation(const std::string& method);
const Attribute* findAttribute(const std::string& signal);

/// The interface's part and the member's part of a name on the wire.
std::string interfaceOf(const std::string& name);
std::string memberOf(const std::string& name);

/// Tells all that keeps `value` from being one of the type: a key too many or too few, another kind, a number out of
/// range, an unknown enumerator. Each line begins with `place` and the path from there:
///     args.coordinate.latitude: "north" is no double
std::vector<std::string> check(const Type& type, const Json::Value& value, const std::string& place);

/// The value that says nothing: zeros, empty texts and lists, first enumerators and alternatives. Null for a record
/// without members.
Json::Value blank(const Type& type);

}  // namespace sample
