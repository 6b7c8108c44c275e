/*
 * Takes over the definitions and the catalogue, connects every used type name with its definition,
 * and gathers what is wrong as problems instead of stopping at the first. The constructor moves
 * the data into place and then lets Checks run over it in a fixed order: names, platform names,
 * references, cycles, and at last the rules that follow references. Each stage relies on the ones
 * before it. The functions at the end answer questions about types for the emitters and for the
 * checks themselves; they follow references and aliases, so they need a model that has been
 * resolved and has no cycles.
 */
#include "Model.h"

#include "Names.h"

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <optional>
#include <set>
#include <utility>

namespace idlgen {
namespace {

using Kind = TypeDefinition::Kind;

/// Names that no C++ compiler takes.
const std::set<std::string> reservedWords{
    "alignas",  "alignof",  "and",     "asm",       "auto",     "bool",     "break",     "case",      "catch",
    "char",     "class",    "const",   "constexpr", "continue", "decltype", "default",   "delete",    "do",
    "double",   "else",     "enum",    "explicit",  "export",   "extern",   "false",     "float",     "for",
    "friend",   "goto",     "if",      "inline",    "int",      "long",     "mutable",   "namespace", "new",
    "noexcept", "not",      "nullptr", "operator",  "or",       "private",  "protected", "public",    "register",
    "return",   "short",    "signed",  "sizeof",    "static",   "struct",   "switch",    "template",  "this",
    "throw",    "true",     "try",     "typedef",   "typename", "union",    "unsigned",  "using",     "virtual",
    "void",     "volatile", "while",   "xor"};

/// Names that the generated classes of every interface have or use.
const std::set<std::string> generatedNames{"Attribute", "IListener",   "Operation", "Records",    "addListener",
                                           "call",      "deliverNext", "open",      "release",    "removeListener",
                                           "subscribe", "type",        "types",     "unsubscribe"};

}  // namespace

/// One run over all definitions: first the names, then what they refer to, then what only the whole can tell.
class Model::Checks {
public:
    explicit Checks(Model& model) : m_Model(model) {}

    // The stages can't be swapped. Resolving looks up definitions by full name, which checkNames
    // enters, and a file may use types of one that comes later, so all names have to be known
    // first.
    void run() {
        for (Definition& definition : m_Model.m_Definitions) {
            m_File = &definition;
            checkNames(definition);
        }
        // This sets m_File itself while it walks over the definitions.
        checkPlatformNames();
        for (Definition& definition : m_Model.m_Definitions) {
            m_File = &definition;
            resolveAll(definition);
        }
        // After a failed resolve, a definition can be null or a list can lack its argument, and
        // the later checks take arguments[0] without asking.
        if (!m_Model.m_Problems.empty()) {
            return;  // what follows walks along the names
        }
        for (const Definition& definition : m_Model.m_Definitions) {
            for (const TypeDefinition& type : definition.types) {
                // Each type starts with an empty path, while m_Sound keeps what earlier walks have
                // found.
                std::vector<const TypeDefinition*> path;
                if (!canBeBuilt(type, path)) {
                    reportCycle(path);
                    return;  // what follows would run in circles
                }
            }
        }
        for (const Definition& definition : m_Model.m_Definitions) {
            m_File = &definition;
            checkMeanings(definition);
            checkCatalogue(definition);
        }
        // checkCatalogue goes from definitions to entries; this goes the other way and finds
        // entries without an interface. A collection of types with the entry's name doesn't count.
        // The problem belongs to the catalogue's file, so it can't go through problem(), which
        // names m_File.
        for (const CatalogueEntry& entry : m_Model.m_Catalogue.entries) {
            const Definition* const definition = m_Model.find(entry.fullName());
            if (definition == nullptr || !definition->isInterface) {
                m_Model.m_Problems.push_back(
                    {m_Model.m_Catalogue.file, entry.line, "'" + entry.fullName() + "' has no definition"});
            }
        }
        // Comes last because identity follows aliases and would not return from a circle of them.
        checkVariants();
    }

private:
    /// The names of one scope, each with the line that said it.
    using Scope = std::map<std::string, int>;

    // Reports against the file in m_File, which therefore has to be set before any check that can
    // fail.
    void problem(int line, const std::string& text) { m_Model.m_Problems.push_back({m_File->file, line, text}); }

    // Enters a name and reports it if the scope has it already. The first use stays in the map, so
    // a third one is also compared with the first. A keyword is reported as such once; its
    // repetitions count as duplicates.
    void say(Scope& scope, const std::string& name, int line) {
        const auto [earlier, isNew] = scope.emplace(name, line);
        if (!isNew) {
            problem(line, "'" + name + "' is already defined in line " + std::to_string(earlier->second));
        } else if (reservedWords.count(name) != 0) {
            problem(line, "'" + name + "' is a C++ keyword and can't be a name");
        }
    }

    // Enters the definition under its full name and checks each scope in it. It also sets home and
    // the enumerators' values, on which later stages depend.
    void checkNames(Definition& definition) {
        // A second definition of the same name doesn't replace the first, so the lookup in the
        // message finds the earlier one and can't be null.
        if (!m_Model.m_ByName.emplace(definition.fullName(), &definition).second) {
            problem(definition.line, "'" + definition.fullName() + "' is already defined in " +
                                         m_Model.find(definition.fullName())->file);
        }
        Scope types;
        for (TypeDefinition& type : definition.types) {
            // Set for all types before anything is resolved, since reportCycle, identity and the
            // layout go from a type back to its definition.
            type.home = &definition;
            say(types, type.name, type.line);
            // resolve tries the built-in names first, so a type with such a name could never be
            // reached.
            if (findLanguageType(type.name) != nullptr) {
                problem(type.line, "'" + type.name + "' is a built-in type");
            }
            checkNames(type.members);
            checkEnumerators(type);
        }
        Scope& operations = types;  // in C++ they share the interface's class
        for (const Operation& operation : definition.operations) {
            say(operations, operation.name, operation.line);
            checkNames(operation.arguments);
            checkNames(operation.results);
        }
        // Attributes have a scope of their own: one may have the name of an operation or a type.
        Scope attributes;
        for (const Attribute& attribute : definition.attributes) {
            say(attributes, attribute.name, attribute.line);
            checkNames(attribute.members);
        }
        if (definition.isInterface) {
            checkGeneratedNames(definition, types);
            checkCallbacks(definition);
        }
    }

    /// The scope has the interface's types and operations, which share its class with what is generated.
    void checkGeneratedNames(const Definition& interface, const Scope& scope) {
        std::set<std::string> taken = generatedNames;
        // In C++ a class's own name can't serve for an ordinary member. For an interface Lifecycle
        // this takes Lifecycle and ILifecycle.
        taken.insert({interface.name, 'I' + interface.name});
        for (const Attribute& attribute : interface.attributes) {
            // An attribute Speed generates subscribeSpeed and unsubscribeSpeed, so no operation or
            // type may be called that.
            taken.insert({"subscribe" + attribute.name, "unsubscribe" + attribute.name});
            // The scope doesn't contain attributes, so this name needs a test of its own.
            if (attribute.name == "Attribute") {
                reportGenerated(attribute.name, attribute.line);
            }
        }
        for (const auto& [name, line] : scope) {
            if (taken.count(name) != 0) {
                reportGenerated(name, line);
            }
        }
        for (const Operation& operation : interface.operations) {
            checkContextName(operation.arguments);
            checkContextName(operation.results);
        }
    }

    // The context's name is computed from the whole list, and a generated method has it beside
    // these parameters. Arguments and results are checked apart, because they never share a
    // method.
    void checkContextName(const std::vector<Member>& parameters) {
        for (const Member& parameter : parameters) {
            if (parameter.name == contextName(parameters)) {
                reportGenerated(parameter.name, parameter.line);
            }
        }
    }

    void reportGenerated(const std::string& name, int line) {
        problem(line, "'" + name + "' is reserved for generated code");
    }

    // Two operations with one callback text would generate the same three callbacks. If their
    // names are equal as well, checkNames has reported the pair already, and it isn't repeated
    // here.
    void checkCallbacks(const Definition& interface) {
        std::map<std::string, const Operation*> callbacks;
        for (const Operation& operation : interface.operations) {
            const auto [earlier, isNew] = callbacks.emplace(operation.callback, &operation);
            if (!isNew && earlier->second->name != operation.name) {
                problem(operation.line, "'" + operation.name + "' and '" + earlier->second->name +
                                            "' are both called back as '" + operation.callback + "'");
            }
        }
    }

    // Each list is a scope of its own, so an argument and a result may share a name.
    void checkNames(const std::vector<Member>& members) {
        Scope names;
        for (const Member& member : members) {
            say(names, member.name, member.line);
        }
    }

    // Called for types of every kind. It checks that enumerations and variants aren't empty and
    // gives each enumerator its value; for the other kinds the lists it walks over are empty.
    void checkEnumerators(TypeDefinition& type) {
        if (type.kind == Kind::Enumeration && type.enumerators.empty()) {
            problem(type.line, "'" + type.name + "' has no enumerators");
        }
        const auto takesOne = [](const Member& member) { return member.takesOne; };
        if (type.kind == Kind::Variant && std::any_of(type.members.begin(), type.members.end(), takesOne)) {
            problem(type.line, "an alternative of a variant can't be 'or one'");
        }
        if (type.kind == Kind::Variant && type.members.empty()) {
            problem(type.line, "'" + type.name + "' has no alternatives");
        }
        Scope names;
        std::map<std::int64_t, const Enumerator*> numbers;
        std::int64_t next = 0;
        for (Enumerator& enumerator : type.enumerators) {
            // Names are compared in the form that enumeratorName gives them, so two that differ as
            // written still clash if they become equal there.
            say(names, enumeratorName(enumerator.name), enumerator.line);
            // An enumerator without a number continues from the one before: "A, B = 5, C" gives 0,
            // 5 and 6.
            const std::optional<std::int64_t> value = enumerator.number.empty() ? next : numberOf(enumerator.number);
            // The arithmetic has 64 bits, so a step beyond the range shows up here instead of
            // wrapping: after 2147483647 an enumerator without a number gets 2147483648 and is
            // refused.
            if (!value || *value < INT32_MIN || *value > INT32_MAX) {
                problem(enumerator.line, "'" + enumerator.name + "' needs a signed 32-bit number");
                return;  // the numbers of those that follow can't be known
            }
            enumerator.value = *value;
            next = *value + 1;
            // Implicit values can collide, too: with A = 1, B = 0 and a plain C, C becomes 1 and
            // is reported against A.
            if (const auto [earlier, isNew] = numbers.emplace(enumerator.value, &enumerator); !isNew) {
                problem(enumerator.line,
                        "'" + enumerator.name + "' has the same value as '" + earlier->second->name + "'");
            }
        }
    }

    /// The value of "12", "-1" or "0x8000"; none for anything else, and for more than ten digits.
    static std::optional<std::int64_t> numberOf(const std::string& text) {
        // The text must not be empty, because front() is undefined then; the caller handles an
        // empty number itself.
        const std::size_t sign = text.front() == '-' ? 1 : 0;
        const bool isHexadecimal = text.compare(sign, 2, "0x") == 0;
        const std::string digits = text.substr(sign + (isHexadecimal ? 2 : 0));
        // A decimal number can't start with a zero unless it is "0", so "010" is refused and never
        // read as octal. The prefix has to be a lowercase "0x"; "0X10" counts as decimal and
        // fails. A lone "-" or "0x" leaves no digits and fails as well.
        const bool isNumber =
            !digits.empty() && digits.size() <= 10 && (isHexadecimal || digits == "0" || digits[0] != '0') &&
            digits.find_first_not_of(isHexadecimal ? "0123456789abcdefABCDEF" : "0123456789") == std::string::npos;
        if (!isNumber) {
            return std::nullopt;
        }
        // Ten digits, even hexadecimal ones, fit into 64 bits, so stoll can't throw here. "0x8000"
        // gives 32768; the caller checks the 32-bit range.
        const std::int64_t magnitude = std::stoll(digits, nullptr, isHexadecimal ? 16 : 10);
        return sign == 1 ? -magnitude : magnitude;
    }

    /// On the platform's side an interface's types stand beside the records of its operations and attributes, and types
    /// of collections stand where their platform name says.
    void checkPlatformNames() {
        // One map for all files, with the package in front of each name, since different files can
        // add names to the same scope. The value remembers file and line for the message.
        std::map<std::string, std::pair<const Definition*, int>> names;
        const auto say = [&](const std::string& name, int line) {
            const auto [earlier, isNew] = names.emplace(m_File->package + '.' + name, std::pair(m_File, line));
            if (!isNew) {
                const auto [file, earlierLine] = earlier->second;
                // The other file is named only if the clash isn't within this one.
                problem(line, "'" + name + "' is already defined in " + (file == m_File ? "" : file->file + ", ") +
                                  "line " + std::to_string(earlierLine));
            }
        };
        for (const Definition& definition : m_Model.m_Definitions) {
            m_File = &definition;
            const std::string scope = definition.isInterface ? definition.name + "::" : "";
            if (definition.isInterface) {
                say(definition.name, definition.line);
                say(scope + "Operation", definition.line);
                say(scope + "Attribute", definition.line);
            }
            for (const Operation& operation : definition.operations) {
                // An operation Start takes StartArg and StartRes, so a type StartRes in the same
                // interface is reported.
                say(scope + operation.name + "Arg", operation.line);
                say(scope + operation.name + "Res", operation.line);
            }
            for (const Attribute& attribute : definition.attributes) {
                say(scope + attribute.name + "Status", attribute.line);
            }
            for (const TypeDefinition& type : definition.types) {
                // An interface's types are entered under their platform name or else their own. A
                // collection's types are entered only if they state one. "Routing::WayPointData"
                // in a collection thus meets a type WayPointData of the interface Routing in the
                // same package.
                if (!type.platformName.empty() || definition.isInterface) {
                    say(scope + (type.platformName.empty() ? type.name : type.platformName), type.line);
                }
            }
        }
    }

    void resolveAll(Definition& definition) {
        for (TypeDefinition& type : definition.types) {
            resolve(type.members);
            // Only an alias has a meaning. For other kinds it is empty, and looking it up would
            // report a missing type.
            if (type.kind == Kind::Alias) {
                resolve(type.meaning);
            }
            // A platform name with a scope must name an interface of the same package. This has to
            // wait until all definitions are entered, as the interface may be in any file.
            const std::size_t scope = type.platformName.find("::");
            if (scope != std::string::npos) {
                const Definition* home = m_Model.find(definition.package + '.' + type.platformName.substr(0, scope));
                if (home == nullptr || !home->isInterface) {
                    problem(type.line, "there is no interface '" + type.platformName.substr(0, scope) + "'");
                }
            }
        }
        for (Operation& operation : definition.operations) {
            resolve(operation.arguments);
            resolve(operation.results);
            for (TypeUse& error : operation.error) {
                resolve(error);
            }
        }
        for (Attribute& attribute : definition.attributes) {
            resolve(attribute.members);
        }
    }

    void resolve(std::vector<Member>& members) {
        for (Member& member : members) {
            resolve(member.type);
        }
    }

    // Connects one use of a type, and those in its < >, with their definitions. Built-in types win
    // and leave definition null. Defined types take no arguments, so the expected count is 0 for
    // them.
    void resolve(TypeUse& use) {
        const LanguageType* const ofLanguage = findLanguageType(use.name);
        const std::size_t argumentCount = ofLanguage == nullptr ? 0 : ofLanguage->argumentCount;
        if (ofLanguage == nullptr) {
            use.definition = findType(use.name);
            if (use.definition == nullptr) {
                problem(use.line, "there is no type '" + use.name + "'" + similarTypes(use.name));
                // Without the type, a complaint about the number of its arguments would only add
                // noise.
                return;
            }
        }
        if (use.arguments.size() != argumentCount) {
            problem(use.line, "wrong number of types in < > after '" + use.name +
                                  "': " + std::to_string(use.arguments.size()) + " instead of " +
                                  std::to_string(argumentCount));
        }
        // Goes on after a wrong count, so that unknown names among the arguments are reported in
        // the same run.
        for (TypeUse& argument : use.arguments) {
            resolve(argument);
        }
    }

    // Understands three forms: "Image" in this file, "InfoTypes::Image" in this package, and
    // "org.other.InfoTypes::Image" anywhere. Null if the definition or the type in it is unknown.
    const TypeDefinition* findType(const std::string& name) const {
        const std::size_t scope = name.find("::");
        const Definition* home = m_File;
        if (scope != std::string::npos) {
            const std::string definition = name.substr(0, scope);
            // A dot before the :: marks a full name; without one, this file's package is put in
            // front.
            home = m_Model.find(definition.find('.') == std::string::npos ? m_File->package + '.' + definition
                                                                          : definition);
        }
        if (home == nullptr) {
            return nullptr;
        }
        const std::string last = scope == std::string::npos ? name : name.substr(scope + 2);
        const auto found = std::find_if(home->types.begin(), home->types.end(),
                                        [&last](const TypeDefinition& type) { return type.name == last; });
        return found == home->types.end() ? nullptr : &*found;
    }

    /// "; did you mean A::Name, org.other.B::Name?" for the types that end like the name, as this file has to write
    /// them.
    std::string similarTypes(const std::string& name) const {
        // Without any separator find_last_of gives npos, and npos + 1 is 0, so the whole name is
        // taken.
        const std::string last = name.substr(name.find_last_of(":.") + 1);
        std::string names;
        for (const Definition& home : m_Model.m_Definitions) {
            // The scope is as short as findType accepts from this file: the bare definition name
            // within the package, the full name from outside.
            const std::string scope = home.package == m_File->package ? home.name : home.fullName();
            for (const TypeDefinition& type : home.types) {
                if (type.name == last) {
                    names +=
                        (names.empty() ? "; did you mean " : ", ") + (&home == m_File ? last : scope + "::" + last);
                }
            }
        }
        return names.empty() ? names : names + '?';
    }

    // Checks the rules that need to know what a name stands for, such as map keys, initial
    // enumerators and error types. It runs only on resolved types without cycles.
    void checkMeanings(const Definition& definition) {
        for (const TypeDefinition& type : definition.types) {
            checkMeanings(type.members);
            // For anything but an alias the meaning is empty, and the call finds nothing to check.
            checkMapKeys(type.meaning);
        }
        for (const Operation& operation : definition.operations) {
            checkMeanings(operation.arguments);
            checkMeanings(operation.results);
            for (const TypeUse& error : operation.error) {
                // Aliases are followed, so an alias of an enumeration is accepted.
                if (!isEnumeration(error)) {
                    problem(error.line, "'refused with' needs an enumeration, and '" + error.name + "' isn't one");
                }
            }
        }
        for (const Attribute& attribute : definition.attributes) {
            checkMeanings(attribute.members);
        }
    }

    /// False when the type contains itself; the path then holds the types on the way.
    bool canBeBuilt(const TypeDefinition& type, std::vector<const TypeDefinition*>& path) {
        // Types used in many places are walked through once only; otherwise the work could
        // multiply with each level of sharing.
        if (m_Sound.count(&type) != 0) {
            return true;
        }
        // The type is already on the way, so the circle is closed. What leads up to it is cut off:
        // if the path is A, B, C and C uses B, then B, C remain and A isn't blamed.
        const auto earlier = std::find(path.begin(), path.end(), &type);
        if (earlier != path.end()) {
            path.erase(path.begin(), earlier);
            return false;
        }
        path.push_back(&type);
        bool isSound = true;
        // Once a circle is found, isSound stops further descents, which would change the path that
        // the report needs.
        visitTypes(type,
                   [&](const TypeDefinition& used, const TypeUse&) { isSound = isSound && canBeBuilt(used, path); });
        // The path is unwound only on success. On failure it stays as it is for reportCycle.
        if (isSound) {
            path.pop_back();
            m_Sound.insert(&type);
        }
        return isSound;
    }

    // Needs a path that isn't empty, as canBeBuilt leaves it on failure. The path B, C gives "B ->
    // C -> B".
    void reportCycle(const std::vector<const TypeDefinition*>& path) {
        std::string way;
        for (const TypeDefinition* step : path) {
            way += step->name + " -> ";
        }
        // A circle can run through several files, so the problem goes to the file where its first
        // type stands.
        m_File = path.front()->home;
        problem(path.front()->line, "'" + path.front()->name + "' contains itself: " + way + path.front()->name);
    }

    void checkMeanings(const std::vector<Member>& members) {
        for (const Member& member : members) {
            checkMapKeys(member.type);
            checkTakesOne(member);
            if (member.initial.empty()) {
                continue;
            }
            // Aliases are followed first. A built-in type has no definition and a record has no
            // enumerators, so an initial value on either is reported as unknown.
            const TypeDefinition* type = meaning(member.type).definition;
            const bool isKnown =
                type != nullptr && std::any_of(type->enumerators.begin(), type->enumerators.end(),
                                               [&](const Enumerator& one) { return one.name == member.initial; });
            if (!isKnown) {
                problem(member.line, "'" + member.type.name + "' has no enumerator '" + member.initial + "'");
            }
        }
    }

    void checkTakesOne(const Member& member) {
        const TypeUse& type = meaning(member.type);
        const std::set<std::string> others{"bool", "uint8", "bytes", "list", "map"};
        // The list is tested first, because only then arguments[0] exists; resolve has made sure
        // that a list has one. Both the member's type and its element are seen through aliases, so
        // an alias of bytes as the element is refused, too.
        if (member.takesOne && (type.name != "list" || others.count(meaning(type.arguments[0]).name) != 0)) {
            problem(member.line, "'or one' needs a list whose elements aren't bool, uint8, bytes, lists or maps");
        }
    }

    // Goes down into nested types, so the map in list<map<...>> is checked as well. It doesn't
    // follow an alias of a map, since that map is checked where the alias is defined; the key
    // itself may be an alias.
    void checkMapKeys(const TypeUse& use) {
        if (use.name == "map" && meaning(use.arguments[0]).name != "string" && !isEnumeration(use.arguments[0])) {
            problem(use.line, "the key of a map must be a string or an enumeration, and '" + use.arguments[0].name +
                                  "' is neither");
        }
        for (const TypeUse& argument : use.arguments) {
            checkMapKeys(argument);
        }
    }

    // Compares the definition with its catalogue entry. Every difference is reported at the
    // definition, and several can be reported in one run.
    void checkCatalogue(const Definition& definition) {
        if (!definition.isInterface) {
            return;
        }
        const std::vector<CatalogueEntry>& entries = m_Model.m_Catalogue.entries;
        const auto entry = std::find_if(entries.begin(), entries.end(), [&](const CatalogueEntry& one) {
            return one.fullName() == definition.fullName();
        });
        // Without an entry there is nothing to compare the rest with.
        if (entry == entries.end()) {
            problem(definition.line, "'" + definition.fullName() + "' isn't in the catalogue");
            return;
        }
        if (entry->server != definition.server) {
            problem(definition.line, std::string("the catalogue says 'served by the ") +
                                         (entry->server == Server::Application ? "application'" : "business logic'"));
        }
        if (entry->argumentsByValue != definition.argumentsByValue) {
            problem(definition.line, entry->argumentsByValue ? "the catalogue says 'arguments by value'"
                                                             : "the catalogue doesn't say 'arguments by value'");
        }
        checkCount(definition, "operations", definition.operations.size(), entry->operationCount);
        checkCount(definition, "attributes", definition.attributes.size(), entry->attributeCount);
    }

    void checkCount(const Definition& definition, const std::string& what, std::size_t count, std::size_t expected) {
        if (count != expected) {
            problem(definition.line, "'" + definition.name + "' has " + std::to_string(count) + ' ' + what +
                                         ", the catalogue says " + std::to_string(expected));
        }
    }

    /// C++ tells variants apart by their alternatives alone.
    void checkVariants() {
        // Maps the joined alternatives to the first variant that has them, over all files. The
        // order counts, as it does in C++: a variant of string and bool is another type than one
        // of bool and string.
        std::map<std::string, const TypeDefinition*> known;
        for (const Definition& definition : m_Model.m_Definitions) {
            m_File = &definition;
            for (const TypeDefinition& type : definition.types) {
                if (type.kind != Kind::Variant) {
                    continue;
                }
                std::string alternatives;
                std::set<std::string> distinct;
                for (const Member& member : type.members) {
                    const std::string alternative = identity(member.type);
                    alternatives += alternative + ' ';
                    // Within one variant the order doesn't matter: alternatives that are the same
                    // C++ type are reported wherever they stand, even if an alias gives one
                    // another name.
                    if (!distinct.insert(alternative).second) {
                        problem(member.line, "two alternatives of '" + type.name + "' have the same type");
                    }
                }
                const auto [other, isNew] = known.emplace(alternatives, &type);
                if (!isNew) {
                    problem(type.line, "'" + type.name + "' has the same alternatives as '" + other->second->name +
                                           "' (" + other->second->home->file + "); make it an alias");
                }
            }
        }
    }

    /// The same text for the same C++ type.
    static std::string identity(const TypeUse& use) {
        // An alias makes no new C++ type, so it has to give the same text as what it stands for.
        const TypeUse& type = meaning(use);
        // bytes and list<uint8> are both std::vector<std::uint8_t>; the text has to be exactly
        // what the code below makes of list<uint8>.
        if (type.name == "bytes") {
            return "list<uint8>";
        }
        std::string text =
            type.definition == nullptr ? type.name : type.definition->home->fullName() + "::" + type.definition->name;
        // Each argument gets its own brackets: map<string, uint8> becomes "map<string><uint8>".
        // This is only a key for comparing and never C++ code.
        for (const TypeUse& argument : type.arguments) {
            text += '<' + identity(argument) + '>';
        }
        return text;
    }

    Model& m_Model;
    const Definition* m_File = nullptr;  // the one being checked
    // Types that have been shown not to contain themselves, kept across all walks of canBeBuilt.
    std::set<const TypeDefinition*> m_Sound;
};

// The definitions are moved into their final place before the checks run, because m_ByName, home
// and the type references are pointers into them. Construction succeeds even if there are
// problems; they are gathered in m_Problems.
Model::Model(std::vector<Definition> definitions, Catalogue catalogue)
    : m_Definitions(std::make_move_iterator(definitions.begin()), std::make_move_iterator(definitions.end())),
      m_Catalogue(std::move(catalogue)) {
    Checks(*this).run();
}

// Null for an unknown name. The checks rely on that to tell a missing definition from an existing
// one.
const Definition* Model::find(const std::string& fullName) const {
    const auto found = m_ByName.find(fullName);
    return found == m_ByName.end() ? nullptr : found->second;
}

const LanguageType* findLanguageType(const std::string& name) {
    // Each entry has the C++ type and the number of types expected in < >. The map is static, so
    // the pointers handed out stay valid.
    static const std::map<std::string, LanguageType> types{
        {"bool", {"bool", 0}},
        {"uint8", {"std::uint8_t", 0}},
        {"uint16", {"std::uint16_t", 0}},
        {"uint32", {"std::uint32_t", 0}},
        {"uint64", {"std::uint64_t", 0}},
        {"int16", {"std::int16_t", 0}},
        {"int32", {"std::int32_t", 0}},
        {"int64", {"std::int64_t", 0}},
        {"float", {"float", 0}},
        {"double", {"double", 0}},
        {"string", {"std::string", 0}},
        {"bytes", {"std::vector<std::uint8_t>", 0}},
        {"list", {"std::vector", 1}},
        {"map", {"std::map", 2}},
    };
    const auto found = types.find(name);
    return found == types.end() ? nullptr : &found->second;
}

// Follows a chain of aliases to the first type that isn't one. A circle of aliases would never
// end, so it may be called only after the cycle check. The result is a reference to the use given
// or to one inside the model, not a copy.
const TypeUse& meaning(const TypeUse& use) {
    const bool isAlias = use.definition != nullptr && use.definition->kind == Kind::Alias;
    return isAlias ? meaning(use.definition->meaning) : use;
}

bool isEnumeration(const TypeUse& use) {
    const TypeDefinition* type = meaning(use).definition;
    return type != nullptr && type->kind == Kind::Enumeration;
}

// True for bool, numbers and enumerations, also through an alias. Records, variants, strings,
// bytes, lists and maps aren't plain.
bool isPlain(const TypeUse& use) {
    const TypeUse& type = meaning(use);
    return isEnumeration(type) ||
           (type.definition == nullptr && type.arguments.empty() && type.name != "string" && type.name != "bytes");
}

// True if a member is marked secret or if a type it uses has a secret further down. The two
// overloads call each other along the types, so this ends only for types that don't contain
// themselves.
bool hasSecrets(const std::vector<Member>& members) {
    bool isFound = std::any_of(members.begin(), members.end(), [](const Member& member) { return member.secret; });
    visitTypes(members, [&](const TypeDefinition& type, const TypeUse&) { isFound = isFound || hasSecrets(type); });
    return isFound;
}

bool hasSecrets(const TypeDefinition& type) {
    // Members cover records and variants, the meaning covers aliases; whichever a type doesn't
    // have is empty and adds nothing.
    bool isFound = hasSecrets(type.members);
    visitTypes(type.meaning,
               [&](const TypeDefinition& used, const TypeUse&) { isFound = isFound || hasSecrets(used); });
    return isFound;
}

}  // namespace idlgen
