/*
 * Is the registry that contexts of one process can share: it keeps their ids, announcement times,
 * flag patterns and the list of registered instances. Records are passed straight back to the
 * context that brought them. One mutex guards all the tables, and it is released before a call
 * that may lead back here, such as logging an error or applying patterns to a context.
 */
#include "GlobalContextLogging.h"

#include <qo/base/log/Context.h>
#include <qo/base/log/MessageLogger.h>
#include <qo/base/log/Settings.h>
#include <qo/base/strings/Hash.h>

#include <algorithm>
#include <stdexcept>

namespace qo::base::log {

bool GlobalContextLogging::announceContext(const AnchorPtr& anchor, std::uint16_t mask, const char* pattern) {
    const auto logger = getCurrentLogger();
    // False without a logger, so that the context doesn't note the time and tries again with a
    // later record.
    return logger && logger->announceContext({anchor, level::info, getTimestamp(), makeTender()}, mask,
                                             pattern ? pattern : std::string_view());
}

std::uint32_t GlobalContextLogging::hashSeed() {
    // Seeds the ids with the application, so that one context name tends to get different ids in
    // different applications.
    return strings::hashString(getIdentity().applicationId);
}

void GlobalContextLogging::logFormatV(IContext* context, Limiter* limiter, int level, const char* format,
                                      va_list arguments) {
    // The context does the formatting and writing itself, here and in the two methods below.
    context->emitFormat(limiter, level, format, arguments);
}

void GlobalContextLogging::logText(IContext* context, const std::string& text, Limiter* limiter, int level) {
    context->emitText(text, limiter, level);
}

void GlobalContextLogging::logBinary(IContext* context, int level, const google::protobuf::MessageLite& message) {
    context->emitBinary(level, message);
}

// Keeps the first id given to a name and the first name given to an id. If a second name has the
// same id, both names are listed with it, but findContextName returns the first, and the clash is
// logged.
void GlobalContextLogging::addContext(const std::string& name, const std::string& id) {
    std::string firstName;
    {
        const std::lock_guard lock(m_Mutex);
        m_IdsByName.emplace(name, id);
        const auto [entry, isNew] = m_Ids.try_emplace(id, Id{name, 0});
        firstName = entry->second.firstName;
        if (isNew || firstName == name) {
            return;
        }
    }
    // The mutex is free by now, because this record registers its own context here and looks up
    // its id, which locks it again.
    const ContextExtended context(typeid(GlobalContextLogging));
    context.error("Context hash already exist. Try add '%s', busy by '%s'. Same hash value created '%s'.", name.c_str(),
                  firstName.c_str(), id.c_str());
}

bool GlobalContextLogging::findContextId(const std::string& name, std::string& id) {
    const std::lock_guard lock(m_Mutex);
    const auto entry = m_IdsByName.find(name);
    if (entry == m_IdsByName.end()) {
        return false;
    }
    id = entry->second;
    return true;
}

bool GlobalContextLogging::findContextName(const std::string& id, std::string& name) {
    const std::lock_guard lock(m_Mutex);
    const auto entry = m_Ids.find(id);
    if (entry == m_Ids.end()) {
        return false;
    }
    name = entry->second.firstName;
    return true;
}

void GlobalContextLogging::listContexts(std::vector<std::pair<std::string, std::string>>& contexts) {
    const std::lock_guard lock(m_Mutex);
    contexts.assign(m_IdsByName.begin(), m_IdsByName.end());
}

std::uint32_t GlobalContextLogging::getAnnounceTime(const std::string& id) {
    const std::lock_guard lock(m_Mutex);
    const auto entry = m_Ids.find(id);
    // An unknown id gives 0 like one that was never announced, so the announcement is due in both
    // cases.
    return entry == m_Ids.end() ? 0 : entry->second.announceTime;
}

void GlobalContextLogging::setAnnounceTime(const std::string& id, std::uint32_t time) {
    const std::lock_guard lock(m_Mutex);
    if (const auto entry = m_Ids.find(id); entry != m_Ids.end()) {
        entry->second.announceTime = time;
    }
}

// A known pattern gets the new mask but keeps its place, and with it its rank in matchPattern. A
// new one goes to the end and so outranks those before it.
void GlobalContextLogging::setPattern(const std::string& pattern, std::uint32_t mask) {
    const std::lock_guard lock(m_Mutex);
    const auto known = std::find_if(m_Patterns.begin(), m_Patterns.end(),
                                    [&pattern](const Pattern& entry) { return entry.text == pattern; });
    if (known != m_Patterns.end()) {
        known->mask = mask;
        return;
    }
    // Listed before it is compiled, so that listPatterns also shows a pattern whose expression is
    // invalid.
    m_Patterns.push_back({pattern, mask, nullptr});
    try {
        m_Patterns.back().expression = std::make_unique<strings::Regex>(pattern, m_PatternBudget);
    } catch (const std::runtime_error&) {  // the pattern is listed, and matches nothing
    }
}

bool GlobalContextLogging::Pattern::matches(const std::string& name) const {
    try {
        return expression && expression->matches(name);
    } catch (const std::runtime_error&) {  // the expression takes too long on this name
        return false;
    }
}

bool GlobalContextLogging::matchPattern(const std::string& name, std::string& pattern, std::uint32_t& flags) {
    const std::lock_guard lock(m_Mutex);
    // Searches from the back, so of two matching patterns the one added later decides. Its mask
    // replaces the flags as a whole and isn't merged with them. Without a match, the pattern and
    // flags passed in stay as they are.
    const auto match = std::find_if(m_Patterns.rbegin(), m_Patterns.rend(),
                                    [&name](const Pattern& entry) { return entry.matches(name); });
    if (match == m_Patterns.rend()) {
        return false;
    }
    pattern = match->text;
    flags = match->mask;
    return true;
}

void GlobalContextLogging::clearPatterns() {
    const std::lock_guard lock(m_Mutex);
    m_Patterns.clear();
}

void GlobalContextLogging::listPatterns(std::vector<std::pair<std::string, std::uint32_t>>& patterns) {
    const std::lock_guard lock(m_Mutex);
    patterns.clear();
    for (const Pattern& pattern : m_Patterns) {
        patterns.emplace_back(pattern.text, pattern.mask);
    }
}

void GlobalContextLogging::addInstance(IContext* context) {
    const std::lock_guard lock(m_Mutex);
    // A context may come again after a registration that failed halfway, and must not be listed
    // twice.
    if (std::find(m_Instances.begin(), m_Instances.end(), context) == m_Instances.end()) {
        m_Instances.push_back(context);
    }
}

void GlobalContextLogging::removeInstance(IContext* context) {
    const std::lock_guard lock(m_Mutex);
    m_Instances.erase(std::remove(m_Instances.begin(), m_Instances.end(), context), m_Instances.end());
}

void GlobalContextLogging::reapplyPatterns() {
    std::vector<IContext*> contexts;
    // Works on a copy, because applyPatterns takes the mutex of Globals and then calls
    // matchPattern, which locks this one. Holding it during the loop would lock the two in the
    // opposite order to a registration, and two threads could block each other.
    listInstances(contexts);
    for (IContext* context : contexts) {
        context->applyPatterns();
    }
}

void GlobalContextLogging::listInstances(std::vector<IContext*>& contexts) {
    const std::lock_guard lock(m_Mutex);
    contexts = m_Instances;
}

}  // namespace qo::base::log
