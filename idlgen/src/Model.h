#pragma once

#include "Definition.h"

#include <deque>
#include <map>
#include <string>
#include <vector>

namespace idlgen {

/// All definitions together, checked: every name leads to what it means. Where problems() isn't empty, nothing may be
/// written.
class Model {
public:
    Model(std::vector<Definition> definitions, Catalogue catalogue);

    const std::deque<Definition>& definitions() const { return m_Definitions; }
    const Catalogue& catalogue() const { return m_Catalogue; }
    const std::vector<Problem>& problems() const { return m_Problems; }

    /// The definition of this full name, or null.
    const Definition* find(const std::string& fullName) const;

private:
    class Checks;

    std::deque<Definition> m_Definitions;  // a deque, because types point to their home
    std::map<std::string, const Definition*> m_ByName;
    Catalogue m_Catalogue;
    std::vector<Problem> m_Problems;
};

/// A type that the language has by itself.
struct LanguageType {
    std::string cppName;
    std::size_t argumentCount;  // of types in < >
};

/// Null for any other name.
const LanguageType* findLanguageType(const std::string& name);

/// What a use of a type stands for when aliases are followed.
const TypeUse& meaning(const TypeUse& use);

/// Whether a use of a type stands for an enumeration, or for a record or variant.
bool isEnumeration(const TypeUse& use);

/// Whether values of the type go by value in a parameter list: numbers, booleans and enumerations do.
bool isPlain(const TypeUse& use);

/// Whether there is something in it that no log may show.
bool hasSecrets(const std::vector<Member>& members);
bool hasSecrets(const TypeDefinition& type);

/// Calls the visitor with every defined type that a use of a type names, also in the arguments of lists and maps.
template <class Visitor>
void visitTypes(const TypeUse& use, const Visitor& visitor) {
    if (use.definition != nullptr) {
        visitor(*use.definition, use);
    }
    for (const TypeUse& argument : use.arguments) {
        visitTypes(argument, visitor);
    }
}

/// The same for everything that a type is made of, and for everything that an interface's operations and attributes
/// carry.
template <class Visitor>
void visitTypes(const std::vector<Member>& members, const Visitor& visitor) {
    for (const Member& member : members) {
        visitTypes(member.type, visitor);
    }
}

template <class Visitor>
void visitTypes(const TypeDefinition& type, const Visitor& visitor) {
    visitTypes(type.members, visitor);
    visitTypes(type.meaning, visitor);
}

template <class Visitor>
void visitCarriedTypes(const Definition& definition, const Visitor& visitor) {
    for (const Operation& operation : definition.operations) {
        visitTypes(operation.arguments, visitor);
        visitTypes(operation.results, visitor);
        for (const TypeUse& error : operation.error) {
            visitTypes(error, visitor);
        }
    }
    for (const Attribute& attribute : definition.attributes) {
        visitTypes(attribute.members, visitor);
    }
}

/// The same for all that a definition uses: in its types, operations and attributes.
template <class Visitor>
void visitUsedTypes(const Definition& definition, const Visitor& visitor) {
    for (const TypeDefinition& type : definition.types) {
        visitTypes(type, visitor);
    }
    visitCarriedTypes(definition, visitor);
}

}  // namespace idlgen
