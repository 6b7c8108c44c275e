#pragma once

#include "Model.h"

#include <map>
#include <set>
#include <vector>

namespace idlgen {

/// What one header of the application's side holds, in this order.
struct Header {
    const Definition* definition;
    std::vector<const TypeDefinition*> types;  // of collections: also of others, where this one needs them first
    std::set<const Definition*> includes;
};

/// Decides in which header each type stands, so that every header compiles alone. Types stand in the header of their
/// collection, except where two collections need each other: then the header that comes first has what it needs of the
/// other one, too.
class Layout {
public:
    explicit Layout(const Model& model);

    const std::vector<Header>& headers() const { return m_Headers; }
    const std::vector<Problem>& problems() const { return m_Problems; }

    /// The definition whose header holds the type.
    const Definition* headerOf(const TypeDefinition& type) const { return m_Placed.at(&type); }

private:
    bool add(const TypeDefinition& type, Header& header) const;
    bool fillHeader(Header& header) const;
    void place(const Header& header);
    void reportStuck(const Definition& definition);

    std::vector<Header> m_Headers;
    std::map<const TypeDefinition*, const Definition*> m_Placed;
    std::vector<Problem> m_Problems;
};

}  // namespace idlgen
