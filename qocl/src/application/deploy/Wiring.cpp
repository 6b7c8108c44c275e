/*
 * Matches what components desire with what is on offer, in two passes: first the instances
 * publish, then each one states its desires, has them fulfilled one by one and is handed the
 * outcome through assign. Agents, texts and the deployer are supplied directly; other desires are
 * compared with the candidates' offers by resolved role name, which the script's import and export
 * roles can change. Results, gaps and ambiguities collect in the DeployInfo records.
 */
#include "Wiring.h"

#include <qo/app/deploy/Deploy.h>
#include <qo/base/log/Context.h>
#include <qo/base/os/Stopwatch.h>
#include <qo/base/strings/Text.h>

#include <boost/core/demangle.hpp>

#include <exception>
#include <utility>

namespace qo::app::deploy {

using manager::Conjunction;
using manager::Desire;
using manager::Kind;

namespace {

std::string withTaste(const std::string& name, const std::string& taste) {
    return taste.empty() ? name : name + "#" + taste;
}

// Adds to both lists together, so that the providers stay in step with what was wired.
void give(DeployInfo& info, Conjunction conjunction, std::string provider) {
    info.wired.add(std::move(conjunction));
    info.providers.push_back(std::move(provider));
}

}  // namespace

bool Wiring::wire(std::vector<DeployInfo>& infos) const {
    // An instance may desire what a later one in the list offers, so all of them publish before
    // the first is wired.
    for (DeployInfo& info : infos) {
        if (info.instance) {
            info.instance->publish(info.published);
        }
    }
    bool allAssigned = true;
    std::chrono::duration<double, std::milli> total{0};
    for (DeployInfo& info : infos) {
        const base::os::Stopwatch watch;
        if (info.instance) {
            // Unlike &&, this still calls wire() after an earlier failure, so one incomplete
            // component doesn't keep the rest from being wired.
            allAssigned &= wire(info);
        }
        info.wiringTime = std::chrono::duration<double>(watch.getSeconds());
        total += info.wiringTime;
        m_Log.debug("%s took %lf ms to wire", longText(info).c_str(), info.wiringTime.count());
    }
    // Keeps the average from dividing by zero. Records without an instance count too: 4 records
    // and 6 ms in total give 1.5 ms.
    if (!infos.empty()) {
        m_Log.debug("%d instances took %lf ms to wire, %lf ms on average.", static_cast<int>(infos.size()),
                    total.count(), total.count() / static_cast<double>(infos.size()));
    }
    return allAssigned;
}

bool Wiring::wire(DeployInfo& info) const {
    info.instance->desires(info.desires);
    for (Desire& desire : info.desires) {
        fulfil(desire, info);
    }
    // Called even when desires stayed open. The component alone decides whether it can work with
    // what it got; a missing required desire doesn't make the wiring fail by itself.
    info.assigned = info.instance->assign(info.wired);
    if (!info.assigned) {
        m_Log.error("assign incomplete: %s", longText(info).c_str());
    }
    return info.assigned;
}

void Wiring::fulfil(Desire& desire, DeployInfo& info) const {
    if (desire.kind == Kind::Agent) {
        const core::Agent agent = m_Agents.getOrCreate(desire.name, m_WorkerAgentTimeout, desire.threadPool ? 5 : 1);
        give(info, {desire.name, agent}, "AgentProvider");
    } else if (desire.kind == Kind::String) {
        fulfilString(desire, info);
    } else if (const char* deployer = typeid(Deploy).name(); desire.name == deployer) {
        // Not owned: the deployer outlives its components.
        give(info, {deployer, std::shared_ptr<void>(std::shared_ptr<void>(), &m_Deployer)}, deployer);
    } else {
        fulfilFromOthers(desire, info);
    }
}

void Wiring::fulfilString(const Desire& desire, DeployInfo& info) const {
    const auto parameter = info.parameters.find(desire.name);
    // Tested first, so a parameter called Alias can't hide the entry's own alias.
    if (desire.name == "Alias") {
        give(info, {desire.name, info.alias}, "Deployment");
    } else if (parameter != info.parameters.end()) {
        give(info, {desire.name, parameter->second}, "Deployment");
    } else {
        reportMissing(desire, desire.name, info);
    }
}

void Wiring::fulfilFromOthers(Desire& desire, DeployInfo& info) const {
    desire.resolvedName = resolveRole(desire.name, desire.taste, info.importRoles);
    std::vector<const DeployInfo*> matches;
    for (DeployInfo* candidate : m_Candidates) {
        if (candidate->name == info.name) {
            continue;  // neither the component itself nor another one of its type
        }
        for (Conjunction& offer : candidate->published) {
            // An offer's role is resolved at the first search that reaches it and stored in the
            // candidate, so later desires compare without running the patterns again.
            if (offer.getRole().empty()) {
                offer.setRole(resolveRole(offer.getName(), offer.getDefaultRole(), candidate->exportRoles));
            }
            if (offer.getRole() == desire.resolvedName) {
                // The first match in candidate order is wired, even if more follow. The search
                // goes on only to find out whether the choice was ambiguous.
                if (matches.empty()) {
                    give(info, offer, candidate->name);
                }
                matches.push_back(candidate);
            }
        }
    }
    if (matches.empty()) {
        reportMissing(desire, desire.resolvedName, info);
    } else if (matches.size() > 1) {
        // Each match counts, the wired one included: three matching offers raise the count by 3,
        // not by 2.
        for (const DeployInfo* match : matches) {
            ++info.ambiguityCount;
            m_Log.error("Desired '%s' %s '%s' ambiguous '%s'", longText(info).c_str(), kindName(desire.kind),
                        desire.resolvedName.c_str(), longText(*match).c_str());
        }
    }
}

void Wiring::reportMissing(const Desire& desire, const std::string& name, DeployInfo& info) const {
    // For desires searched among other components, the copy already carries the resolved name.
    info.missing.push_back(desire);
    const auto report = [&](const std::string& text) {
        desire.required ? m_Log.error("%s", text.c_str()) : m_Log.warn("%s", text.c_str());
    };
    const std::string lack = desire.kind == Kind::String
                                 ? desire.name + "', which this entry doesn't have"
                                 : boost::core::demangle(desire.name.c_str()) +
                                       "', which no other enabled component provides in the same role";
    report("Desired '" + longText(info) + "' " + kindName(desire.kind) + " '" + name + "' not available");
    report(info.origin + ": '" + info.name + "' needs '" + lack);
}

// The first role whose pattern matches decides; without one, the name just gets its own taste.
// Patterns see a shortened key, but the result is built from the full name. For name "3Foo" and
// taste "a" the key is "Foo#a"; a matching role with name "R" gives "R::3Foo#a" if its taste is
// empty, and "R::3Foo#b" if its taste is "#b".
std::string Wiring::resolveRole(const std::string& name, const std::string& taste,
                                const std::vector<Role>& roles) const {
    std::string key = withTaste(name, taste);
    // Type names depend on the compiler: some begin with "class ", others with the length of the
    // name. Both are cut off so that patterns can start with the name itself.
    if (base::strings::startsWith(key, "class ")) {
        key.erase(0, 6);
    } else {
        key.erase(0, key.find_first_not_of("0123456789"));
    }
    for (const Role& role : roles) {
        try {
            if (base::strings::Regex(role.interfacePattern, m_RegexBudget).matches(key)) {
                const std::string resolved = role.name.empty() ? name : role.name + "::" + name;
                if (role.taste.empty()) {
                    return withTaste(resolved, taste);
                }
                // A taste that begins with a blank asks for none at all.
                return base::strings::startsWith(role.taste, "# ") ? resolved : resolved + role.taste;
            }
        } catch (const std::exception& error) {
            // A pattern that throws is logged and passed over; the next role still gets its
            // chance.
            m_Log.error("exception searching '%s' with regex '%s' ", key.c_str(), role.interfacePattern.c_str());
            m_Log.error("%s", error.what());
        }
    }
    return withTaste(name, taste);
}

}  // namespace qo::app::deploy
