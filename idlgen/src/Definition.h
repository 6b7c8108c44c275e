#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <vector>

namespace idlgen {

// What the definition files say, piece by piece. The reader fills it in; the model adds what a name refers to.

struct Definition;
struct TypeDefinition;

/// A type where it is used: "uint32", "list<InfoTypes::Image>".
struct TypeUse {
    std::string name;
    std::vector<TypeUse> arguments;  // of list and map
    int line = 0;
    const TypeDefinition* definition = nullptr;  // set by the model; null for the types of the language itself
};

/// A member of a record, a parameter, a result, or an alternative of a variant.
struct Member {
    std::string comment;
    std::string name;
    TypeUse type;
    std::string initial;  // the enumerator it starts with, where that isn't the first
    bool secret = false;
    bool takesOne = false;  // a list for which a peer may send a single element
    int line = 0;
};

struct Enumerator {
    std::string comment;
    std::string name;
    std::string number;      // as written; empty where it follows from the one before
    std::int64_t value = 0;  // set by the model
    int line = 0;
};

struct TypeDefinition {
    enum class Kind { Record, Enumeration, Variant, Alias };

    Kind kind;
    std::string comment;
    std::string name;
    std::vector<Member> members;          // of a record or variant
    std::vector<Enumerator> enumerators;  // of an enumeration
    TypeUse meaning;                      // of an alias
    std::string platformName;             // as stated; "Routing::WayPointData" stands in that interface
    int line = 0;
    const Definition* home = nullptr;  // set by the model
};

struct Operation {
    std::string comment;
    std::string name;
    std::vector<Member> arguments;
    std::vector<Member> results;
    std::vector<TypeUse> error;  // one type or none
    std::string callback;        // what Answered, Refused and Released are appended to
    int line = 0;
};

struct Attribute {
    std::string comment;
    std::string name;
    std::vector<Member> members;
    int line = 0;
};

enum class Server { BusinessLogic, Application };

/// One file: an interface, or a collection of types.
struct Definition {
    std::string file;
    std::string comment;
    std::string package;  // "com.corvane.navigation"
    std::string name;
    bool isInterface = false;
    Server server = Server::BusinessLogic;
    bool argumentsByValue = false;
    std::deque<TypeDefinition> types;  // a deque, because others point to them
    std::vector<Operation> operations;
    std::vector<Attribute> attributes;
    int line = 0;

    std::string fullName() const { return package + '.' + name; }
};

/// One line of the catalogue.
struct CatalogueEntry {
    std::string package;
    std::string name;
    Server server;
    std::size_t operationCount;
    std::size_t attributeCount;
    bool isLate;  // offered by the SDK object's own type only
    bool argumentsByValue;
    int line;

    std::string fullName() const { return package + '.' + name; }
};

struct Catalogue {
    std::string file;
    std::vector<CatalogueEntry> entries;
};

/// What is wrong, and where.
struct Problem {
    std::string file;
    int line;
    std::string text;
};

}  // namespace idlgen
