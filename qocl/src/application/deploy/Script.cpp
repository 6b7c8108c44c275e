/*
 * Turns the JSON text of a deploy script into a Script with its time settings, agents and
 * instances. readScript() refuses a text that is too long and hands the rest to a ScriptReader,
 * whose read() parses it and whose readRoot() walks through the members. Problems that make the
 * script unusable are thrown with their line and caught in read(), so the caller gets a whole
 * Script or nothing; lesser ones are only logged. The allowance in bytes and the budget for
 * regular expressions are shared by the whole script and only shrink, so a reader serves one
 * script.
 */
#include "Script.h"

#include "Json.h"

#include <qo/app/deploy/Deploy.h>
#include <qo/app/manager/ManagerFactories.h>
#include <qo/base/log/Context.h>
#include <qo/base/log/KPIMonitor.h>
#include <qo/base/strings/Regex.h>
#include <qo/base/strings/Text.h>

#include <algorithm>
#include <exception>
#include <stdexcept>

namespace qo::app::deploy {

namespace {

using manager::ManagerFactories;
using manager::ManagerFactory;

// "true", "on", "yes", or a text that begins with a number other than 0.
bool isTrue(const std::string& text) {
    using base::strings::Case;
    using base::strings::equals;
    for (const char* word : {"true", "on", "yes"}) {
        if (equals(text, word, Case::insensitive)) {
            return true;
        }
    }
    // The number is read by hand: blanks, one sign, zeros, then a digit from 1 to 9. So " -007" is
    // true, while "0.5" is false because the zeros are followed by a point.
    std::size_t position = text.find_first_not_of(" \t\n\v\f\r");
    if (position != std::string::npos && (text[position] == '+' || text[position] == '-')) {
        ++position;
    }
    // When nothing is left to search, the position is npos or the end of the text, and this search
    // gives npos again.
    position = text.find_first_not_of('0', position);
    return position != std::string::npos && text[position] >= '1' && text[position] <= '9';
}

// A short script can ask for much: each of an entry's names gets a copy of all its roles, and an agent is a thread. So
// what the reader makes of a script is counted, in bytes.
constexpr std::size_t allowance = 4 * 1024 * 1024;
// A flat charge on top of the texts. Agents alone would use up the allowance at 4 MiB / 4096 =
// 1024 of them.
constexpr std::size_t perInstanceOrAgent = 4096;

// An estimate: the object itself plus the lengths of its texts, not what the strings have
// reserved.
std::size_t bytesOf(const Role& role) {
    return sizeof role + role.interfacePattern.size() + role.name.size() + role.taste.size();
}

std::size_t bytesOf(const std::vector<Role>& roles) {
    std::size_t bytes = 0;
    for (const Role& role : roles) {
        bytes += bytesOf(role);
    }
    return bytes;
}

// Reads one script. It keeps references to the constructor's arguments, so these must outlive it.
class ScriptReader {
public:
    ScriptReader(const std::string& name, const std::string& text, const Deploy::VariableResolver& resolver,
                 const base::log::Context& log)
        : m_Name(name),
          m_Text(text),
          m_Resolver(resolver),
          m_Log(log) {
        // The positions of the line breaks are collected once, so that at() can find a line by
        // binary search.
        for (std::size_t end = text.find('\n'); end != std::string::npos; end = text.find('\n', end + 1)) {
            m_LineEnds.push_back(end);
        }
    }

    std::optional<Script> read() {
        std::string errors;
        const std::optional<Json::Value> root = parseJson(m_Text, errors);
        if (!root) {
            m_Log.error("can't parse script '%s'", m_Text.c_str());
            m_Log.error("%s: %s", m_Name.c_str(), errors.c_str());
            return std::nullopt;
        }
        // member(), spend() and findFactories() report by throwing. The half-filled Script is
        // local to readRoot() and vanishes with the exception.
        try {
            return readRoot(*root);
        } catch (const std::exception& error) {
            m_Log.error("exception while parse script '%s'", m_Text.c_str());
            m_Log.error("%s", error.what());
            return std::nullopt;
        }
    }

private:
    std::optional<Script> readRoot(const Json::Value& root) {
        Script script;
        const Json::Value& watchdog = member(root, "Watchdog");
        if (watchdog.isObject()) {
            // Settings that the script doesn't give keep the defaults of Script.
            readTime(watchdog, "ServiceAgentTimeout", "ServiceAgentTimeout", script.serviceAgentTimeout);
            readTime(watchdog, "WorkerAgentTimeout", "WorkerAgentTimeout", script.workerAgentTimeout);
            readTime(watchdog, "CycleTime", "WatchdogCycleTime", script.watchdogCycle);
            readTime(watchdog, "StatisticCycleTime", "StatisticCycleTime", script.statisticsCycle);
        }
        readTime(root, "FinishTimeout", "FinishTimeout", script.finishTimeout);
        readTime(root, "DrainTimeout", "DrainTimeout", script.drainTimeout);
        for (const Json::Value& agent : elements(root, "Agents")) {
            // An agent without a usable name is skipped without a message, but an element that is
            // neither an object nor null ends the reading.
            if (const auto name = asText(member(agent, "Name"))) {
                spend(agent, perInstanceOrAgent);
                script.agents.push_back({*name, time(agent, "AgentTimeout"), time(agent, "LogThresholdTime")});
            }
        }

        // A missing array is an error, an empty one is not: it gives a script without instances.
        if (!member(root, "Instances").isArray()) {
            m_Log.error("missing any instance in script '%s'", m_Text.c_str());
            m_Log.error("%s: there is no array \"Instances\"", m_Name.c_str());
            return std::nullopt;
        }
        for (const Json::Value& entry : elements(root, "Instances")) {
            for (DeployInfo& info : readInstance(entry)) {
                script.instances.push_back(std::move(info));
            }
        }
        return script;
    }

    // One entry yields an instance for each manager type that it names.
    std::vector<DeployInfo> readInstance(const Json::Value& entry) {
        // "Name" goes before "Regex", and "Regex" before "Names"; what loses is only warned about.
        const auto name = asText(member(entry, "Name"));
        const auto expression = asText(member(entry, "Regex"));
        const bool hasNames = member(entry, "Names").isArray();
        const auto alias = asText(member(entry, "Alias"));

        std::vector<DeployInfo> infos;
        if (name) {
            infos.push_back(named(entry, *name, alias));
            // Only an entry with "Name" gets parameters. Instances from "Regex" or "Names" are
            // left without.
            infos.back().parameters = parameters(entry);
            if (expression) {
                m_Log.warn("Regex expression '%s' useless", expression->c_str());
            }
        } else if (expression) {
            infos = matching(entry, *expression, alias.value_or(""));
        } else if (hasNames) {
            for (const std::string& element : texts(entry, "Names")) {
                // All names share the alias if there is one: alias A with the names X and Y gives
                // A twice. Without an alias, each instance uses its own name.
                infos.push_back(named(entry, element, alias));
            }
        } else {
            m_Log.debug("Missing 'Name', 'Names' or 'Regex'");
            warnOfIgnored(entry);
            return {};
        }
        if (hasNames && (name || expression)) {
            m_Log.warn("Names expression useless");
        }

        readCommonMembers(entry, infos);
        return infos;
    }

    // Most likely a key is misspelled.
    void warnOfIgnored(const Json::Value& entry) {
        std::string keys;
        for (auto value = entry.begin(); value != entry.end(); ++value) {
            keys += '"' + value.name() + "\", ";
        }
        if (!keys.empty()) {
            m_Log.warn("%s: this entry is ignored: it has %sbut no \"Name\", \"Regex\" or array \"Names\"",
                       at(entry).c_str(), keys.c_str());
        }
    }

    void readCommonMembers(const Json::Value& entry, std::vector<DeployInfo>& infos) {
        const std::string serviceAgent = asText(member(entry, "ServiceAgent")).value_or("");
        const std::vector<Role> importRoles = readRoles(entry, "Import");
        const std::vector<Role> exportRoles = readRoles(entry, "Export");
        const Json::Value& optional = member(entry, "Optional");
        // Evaluated once for the entry, so its variables are resolved, and warned about, once and
        // not for each instance.
        const bool enabled = isEnabled(member(entry, "Enabled"));
        for (DeployInfo& info : infos) {
            // Each instance gets its own copy of the roles, so each is charged before copying.
            // readRoles() has charged them once already: with three names, a role costs four times
            // its size.
            spend(entry, serviceAgent.size() + bytesOf(importRoles) + bytesOf(exportRoles));
            // Without a "ServiceAgent", the instance's type name serves as the agent name, not its
            // alias.
            info.serviceAgent = serviceAgent.empty() ? info.name : serviceAgent;
            info.importRoles = importRoles;
            info.exportRoles = exportRoles;
            info.startupDelay = time(entry, "StartupDelay").value_or(info.startupDelay);
            // Stricter than "Enabled": a text such as "true" doesn't count here and leaves the
            // instance mandatory.
            info.optional = (optional.isBool() || optional.isNumeric()) && optional.asBool();
            info.enabled = enabled;
        }
    }

    // An unknown manager type is only warned about here; the instance is still made and stays in
    // the script.
    DeployInfo named(const Json::Value& entry, const std::string& name, const std::optional<std::string>& alias) {
        // Charged before the instance is built, so a long list of names stops at the limit and not
        // after it.
        spend(entry, perInstanceOrAgent + alias.value_or(name).size());
        if (!ManagerFactories::find(name)) {
            m_Log.warn("instance(s) '%s' not found", name.c_str());
            m_Log.warn("%s: this program has no manager type '%s'", at(entry).c_str(), name.c_str());
        }
        DeployInfo info;
        info.name = name;
        info.alias = alias.value_or(name);
        info.origin = at(entry);
        return info;
    }

    std::vector<DeployInfo> matching(const Json::Value& entry, const std::string& expression,
                                     const std::string& alias) {
        std::vector<DeployInfo> infos;
        std::string names = "|";
        for (const std::string& name : findFactories(entry, expression)) {
            // Here the alias is a prefix, which keeps the instances apart: alias A with the
            // matches X and Y gives AX and AY.
            infos.push_back(named(entry, name, alias + name));
            names += name + "|";
        }
        m_Log.debug("Create using regex '%s' to '%s'", expression.c_str(), names.c_str());
        return infos;
    }

    std::vector<std::string> findFactories(const Json::Value& entry, const std::string& expression) {
        std::vector<std::string> names;
        try {
            // All expressions of the script draw on the same budget, so many costly ones are
            // limited together.
            const base::strings::Regex regex(expression, m_RegexBudget);
            for (const ManagerFactory& factory : ManagerFactories::all()) {
                if (regex.matches(factory.name)) {
                    names.push_back(factory.name);
                }
            }
        } catch (const std::exception& error) {
            // Thrown again with the entry's position, which the expression doesn't know. One bad
            // expression thus rejects the whole script.
            throw std::runtime_error(at(entry) + ": \"Regex\": " + error.what());
        }
        return names;
    }

    // Takes all plain members of the entry, also those with a meaning of their own such as "Name".
    // Null becomes an empty text; arrays and objects are left out.
    std::map<std::string, std::string> parameters(const Json::Value& entry) const {
        std::map<std::string, std::string> parameters;
        for (auto value = entry.begin(); value != entry.end(); ++value) {
            if (const auto text = asText(*value); text || value->isNull()) {
                parameters[value.name()] = text.value_or("");
            }
        }
        return parameters;
    }

    std::vector<Role> readRoles(const Json::Value& entry, const char* key) {
        std::vector<Role> roles;
        for (const Json::Value& element : elements(entry, key)) {
            const std::string name = asText(member(element, "Rolename")).value_or("");
            const std::string taste = asText(member(element, "Taste")).value_or("");
            std::vector<std::string> patterns = texts(element, "Interfaces");
            // Also the case when "Interfaces" holds no strings at all, because texts() skips other
            // elements.
            if (patterns.empty()) {
                patterns.emplace_back(".*");
            }
            for (std::string& pattern : patterns) {
                // One role for each pattern: two interfaces give two roles with equal name and
                // taste. The taste is stored with its '#', so blue becomes #blue, but an empty one
                // stays empty.
                roles.push_back({std::move(pattern), name, taste.empty() ? taste : "#" + taste});
                spend(element, bytesOf(roles.back()));
            }
        }
        return roles;
    }

    bool isEnabled(const Json::Value& value) {
        // A missing value, or one that is an array or object, means enabled. An existing text must
        // be true after its variables are replaced, so "${X}" with an empty X disables the
        // instance.
        const auto text = asText(value);
        return !text || isTrue(base::strings::replaceDelimited(
                            *text, "${", "}", [&](std::string_view reference) { return resolve(value, reference); }));
    }

    std::string resolve(const Json::Value& value, std::string_view reference) {
        const std::string name(reference);
        const std::string text = m_Resolver(name);
        // Even an empty text costs 256 bytes, so at most 4 MiB / 256 = 16384 references are
        // resolved in a script.
        spend(value, text.size() + 256);  // also bounds the warnings
        if (text.empty()) {
            m_Log.warn("%s: ${%s} is empty or not set", at(value).c_str(), name.c_str());
        }
        return text;
    }

    void spend(const Json::Value& value, std::size_t bytes) {
        // Compared before subtracting, because the unsigned rest would wrap around to a huge
        // allowance.
        if (bytes > m_BytesLeft) {
            throw std::runtime_error(at(value) + ": the script asks for too many instances, agents or roles");
        }
        m_BytesLeft -= bytes;
    }

    void readTime(const Json::Value& object, const char* key, const char* label, Script::Milliseconds& setting) const {
        // An absent or unusable value leaves the setting as it is, also a number written as a text
        // such as "500".
        if (const auto value = time(object, key)) {
            setting = *value;
            m_Log.debug("set %s:=%u", label, static_cast<unsigned>(value->count()));
        }
    }

    // Keeps "not given" apart from 0, so that callers can fall back to their own default.
    std::optional<Script::Milliseconds> time(const Json::Value& object, const char* key) const {
        const auto value = asUnsigned(member(object, key));
        return value ? std::make_optional(Script::Milliseconds(*value)) : std::nullopt;
    }

    std::vector<std::string> texts(const Json::Value& object, const char* key) const {
        std::vector<std::string> texts;
        for (const Json::Value& element : elements(object, key)) {
            if (element.isString()) {
                texts.push_back(element.asString());
            }
        }
        return texts;
    }

    // A missing member or one that isn't an array gives null, over which a loop makes no pass. The
    // result refers into the parsed document, which read() keeps alive.
    const Json::Value& elements(const Json::Value& object, const char* key) const {
        const Json::Value& value = member(object, key);
        return value.isArray() ? value : Json::Value::nullSingleton();
    }

    // Null is passed on, so lookups can be chained without checks between them. A value of another
    // type is a mistake in the script, and the library's lookup mustn't be called on it.
    const Json::Value& member(const Json::Value& object, const char* key) const {
        if (object.isNull()) {
            return Json::Value::nullSingleton();
        }
        if (!object.isObject()) {
            throw std::runtime_error(at(object) + ": this has no \"" + key + "\", because it is no object");
        }
        return object[key];
    }

    std::string at(const Json::Value& value) const {
        const auto offset = static_cast<std::size_t>(value.getOffsetStart());
        const auto lineEnd = std::lower_bound(m_LineEnds.begin(), m_LineEnds.end(), offset);
        return m_Name + ":" + std::to_string(lineEnd - m_LineEnds.begin() + 1);
    }

    const std::string& m_Name;
    const std::string& m_Text;
    const Deploy::VariableResolver& m_Resolver;
    const base::log::Context& m_Log;
    std::vector<std::size_t> m_LineEnds;
    std::size_t m_BytesLeft = allowance;
    base::strings::Regex::Budget m_RegexBudget;
};

}  // namespace

std::optional<Script> readScript(const std::string& name, const std::string& text,
                                 const Deploy::VariableResolver& resolver, const base::log::Context& log) {
    const base::log::KPIScope monitor(typeid(Deploy), "readScript");
    // Checked before parsing, since the allowance in ScriptReader only counts what is made from
    // the parsed document.
    if (text.size() > Deploy::maximumScriptSize) {  // the JSON reader takes up to 50 bytes for each one
        log.error("%s: the script is longer than %zu bytes", name.c_str(), Deploy::maximumScriptSize);
        return std::nullopt;
    }
    return ScriptReader(name, text, resolver, log).read();
}

}  // namespace qo::app::deploy
