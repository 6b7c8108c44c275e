#pragma once

#include <json/value.h>

#include <string>
#include <vector>

// The business logic's description of the protocol, read from the files under protocol/, which are embedded in the
// program. They are written independently of the library's definitions, so a mistake in either shows as a difference.
//
// The data is immutable once read, and is never destroyed. Everything here is thread-safe.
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

    /// In order: the members of a record, the alternatives of a variant, the element of a list, or the key and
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

/// Returns all interfaces. Throws if a file is invalid.
const std::vector<Interface>& protocol();

/// These return null if the protocol doesn't have the name. Operations and attributes have their wire names, such as
/// "com.corvane.navigation.Lifecycle.Stop".
const Interface* findInterface(const std::string& name);
const Operation* findOperation(const std::string& method);
const Attribute* findAttribute(const std::string& signal);

/// These return the interface part and the member part of a wire name.
std::string interfaceOf(const std::string& name);
std::string memberOf(const std::string& name);

/// Returns every reason why `value` doesn't match the type: an extra or missing key, the wrong kind of value, a number
/// out of range, or an unknown enumerator. Each line starts with `place` and the path from there:
///     args.coordinate.latitude: "north" is not a valid double
std::vector<std::string> check(const Type& type, const Json::Value& value, const std::string& place);

/// Returns the blank value of a type: zeros, empty strings and lists, and the first enumerators and alternatives. For a
/// record without members, that is null.
Json::Value blank(const Type& type);

}  // namespace sample
