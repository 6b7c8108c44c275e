/*
 * Writes one line per manager factory to the log, with what the type desires and publishes if an
 * instance of it was created. dumpInformation() walks over the factories, creates the temporary
 * instance where that is wanted and passes it to describe(). The overloads of describe() build on
 * each other: one formats a single item, one numbers a list of items, and one asks the component
 * for both lists and joins them.
 */
#include "InformationDump.h"

#include <qo/app/deploy/Deploy.h>
#include <qo/app/manager/ManagerFactories.h>
#include <qo/base/log/Context.h>

#include <memory>
#include <string>
#include <vector>

namespace qo::app::deploy {

namespace {

using manager::ManagerFactory;

// The taste follows the name after a '#', inside the quotes: name Worker with taste fast ends in
// "Worker#fast", without a taste in "Worker".
std::string describe(manager::Kind kind, const std::string& name, const std::string& taste) {
    return std::string(kindName(kind)) + " \"" + name + (taste.empty() ? "" : "#" + taste) + "\"";
}

// ` \npublish(2):{1:PROXY "3Map", 2:AGENT "Worker"}`, or nothing for an empty list.
std::string describe(const char* label, const std::vector<std::string>& items) {
    std::string text;
    for (std::size_t i = 0; i < items.size(); ++i) {
        text += (i == 0 ? "" : ", ") + std::to_string(i + 1) + ":" + items[i];
    }
    return items.empty() ? text : std::string(" \n") + label + "(" + std::to_string(items.size()) + "):{" + text + "}";
}

// Only asks the component for its two lists. For an offer, the default role takes the place of the
// taste.
std::string describe(manager::Common& component) {
    manager::Desires desires;
    component.desires(desires);
    std::vector<std::string> desired;
    for (const manager::Desire& desire : desires) {
        desired.push_back(describe(desire.kind, desire.name, desire.taste));
    }
    manager::Conjunctions conjunctions;
    component.publish(conjunctions);
    std::vector<std::string> published;
    for (const manager::Conjunction& offer : conjunctions) {
        published.push_back(describe(offer.getKind(), offer.getName(), offer.getDefaultRole()));
    }
    return describe("desire", desired) + describe("publish", published);
}

}  // namespace

void dumpInformation(bool full) {
    const base::log::ContextStandard log(typeid(Deploy), "InformationDump");
    const std::vector<ManagerFactory>& factories = manager::ManagerFactories::all();
    const int count = static_cast<int>(factories.size());
    log.debug("manager factories in current binary:%d", count);
    int number = 0;
    for (const ManagerFactory& factory : factories) {
        // Counted before anything can fail, so the numbers in the log match the positions in the
        // list, also after a failed creation.
        ++number;
        const char* const label = factory.runsWithoutAgent ? "simple" : "full";
        // Stays empty for a type that isn't created; its line then ends after the name.
        std::string description;
        // Creating a "LogFactories" would call this function again.
        if (!factory.runsWithoutAgent || (full && factory.name != logFactoriesName)) {
            // The instance gets a default-constructed agent, and this reference to it is dropped
            // before the line is logged.
            const std::shared_ptr<manager::Common> component = factory.create(core::ResourcesBinder(core::Agent()));
            if (!component) {
                log.error("%s instance[%d/%d] \"%s\" creation failed", label, number, count, factory.name.c_str());
                continue;
            }
            description = describe(*component);
        }
        log.debug("%s instance[%d/%d] \"%s\"%s", label, number, count, factory.name.c_str(), description.c_str());
    }
}

}  // namespace qo::app::deploy
