#include "Layout.h"

#include <algorithm>
#include <optional>
#include <tuple>

namespace idlgen {
namespace {

/// Adds the definitions whose types this one uses, directly or through others.
void addNeeded(const Definition& definition, std::set<const Definition*>& needed) {
    visitUsedTypes(definition, [&](const TypeDefinition& type, const TypeUse&) {
        if (type.home != &definition && needed.insert(type.home).second) {
            addNeeded(*type.home, needed);
        }
    });
}

bool needs(const Definition& definition, const Definition& other) {
    std::set<const Definition*> needed;
    addNeeded(definition, needed);
    return needed.count(&other) != 0;
}

/// How bad it is to write a header now. Worst is to take types of a collection that doesn't need this header in turn,
/// since everybody who needs them would include it; then to put them into an interface; last counts their number.
using Cost = std::tuple<bool, bool, std::size_t>;

Cost costOf(const Header& header) {
    bool isNeedless = false;
    std::size_t foreign = 0;
    for (const TypeDefinition* type : header.types) {
        if (type->home != header.definition) {
            isNeedless = isNeedless || !needs(*type->home, *header.definition);
            ++foreign;
        }
    }
    return {isNeedless, foreign > 0 && header.definition->isInterface, foreign};
}

}  // namespace

Layout::Layout(const Model& model) {
    std::vector<const Definition*> waiting;
    for (const Definition& definition : model.definitions()) {
        waiting.push_back(&definition);
    }
    while (!waiting.empty()) {
        Header best{nullptr, {}, {}};
        std::optional<Cost> lowest;
        for (const Definition* definition : waiting) {
            Header header{definition, {}, {}};
            if (lowest == Cost{} || !fillHeader(header)) {
                continue;
            }
            if (const Cost cost = costOf(header); !lowest || cost < *lowest) {
                lowest = cost;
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
                                  "'" + type.name + "' is defined in '" + type.home->name + "', which needs '" +
                                      definition.name + "' itself; define '" + type.name + "' in a .types file"});
        }
    };
    visitUsedTypes(definition, report);
}

}  // namespace idlgen
