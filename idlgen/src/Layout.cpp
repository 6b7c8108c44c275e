#include "Layout.h"

#include <algorithm>
#include <limits>

namespace idlgen {
namespace {

std::size_t countForeign(const Header& header) {
    return std::count_if(header.types.begin(), header.types.end(),
                         [&](const TypeDefinition* type) { return type->home != header.definition; });
}

}  // namespace

Layout::Layout(const Model& model) {
    std::vector<const Definition*> waiting;
    for (const Definition& definition : model.definitions()) {
        waiting.push_back(&definition);
    }
    while (!waiting.empty()) {
        Header best{nullptr, {}, {}};
        std::size_t fewest = std::numeric_limits<std::size_t>::max();
        for (const Definition* definition : waiting) {
            Header header{definition, {}, {}};
            if (fewest > 0 && fillHeader(header) && countForeign(header) < fewest) {
                fewest = countForeign(header);
                best = std::move(header);
            }
        }
        if (best.definition == nullptr) {
            std::for_each(waiting.begin(), waiting.end(), [this](const Definition* one) { reportStuck(*one); });
            return;
        }
        place(best);
        waiting.erase(std::find(waiting.begin(), waiting.end(), best.definition));
    }
}

/// False when the header needs a type of an interface that isn't placed yet: the types of an interface are nested in
/// its class and can't come alone.
bool Layout::fillHeader(Header& header) const {
    bool isPossible = true;
    for (const TypeDefinition& type : header.definition->types) {
        isPossible = isPossible && add(type, header);
    }
    visitCarriedTypes(*header.definition, [&](const TypeDefinition& type, const TypeUse&) {
        isPossible = isPossible && add(type, header);
    });
    return isPossible;
}

bool Layout::add(const TypeDefinition& type, Header& header) const {
    const auto placed = m_Placed.find(&type);
    if (placed != m_Placed.end()) {
        header.includes.insert(placed->second);
        return true;
    }
    if (std::find(header.types.begin(), header.types.end(), &type) != header.types.end()) {
        return true;
    }
    if (type.home->isInterface && type.home != header.definition) {
        return false;
    }
    bool isPossible = true;
    visitTypes(type, [&](const TypeDefinition& used, const TypeUse&) {
        const bool comesLater = used.home->isInterface && used.home != type.home && m_Placed.count(&used) == 0;
        isPossible = isPossible && !comesLater && add(used, header);
    });
    header.types.push_back(&type);
    return isPossible;
}

void Layout::place(const Header& header) {
    for (const TypeDefinition* type : header.types) {
        m_Placed.emplace(type, header.definition);
    }
    m_Headers.push_back(header);
}

void Layout::reportStuck(const Definition& definition) {
    const auto report = [&](const TypeDefinition& type, const TypeUse& use) {
        if (m_Problems.empty() && type.home->isInterface && type.home != &definition && m_Placed.count(&type) == 0) {
            m_Problems.push_back({definition.file, use.line,
                                  "'" + type.home->name + "', where '" + type.name + "' is nested, needs '" +
                                      definition.name + "' itself; define the type in a collection"});
        }
    };
    for (const TypeDefinition& type : definition.types) {
        visitTypes(type, report);
    }
    visitCarriedTypes(definition, report);
}

}  // namespace idlgen
