#include "ConfigurationImpl.h"

#include <qo/base/config/Configuration.h>
#include <qo/base/log/Context.h>

namespace qo::base::config {

namespace {

const log::ContextStandard configurationLog{typeid(Configuration)};
const log::ContextStandard sectionLog{typeid(Section)};

}  // namespace

ConfigurationImpl::NamedSection& ConfigurationImpl::getSection(std::string_view name) {
    const auto found = m_Sections.find(name);
    return found != m_Sections.end() ? *found : *m_Sections.try_emplace(std::string(name)).first;
}

const Value* ConfigurationImpl::findValue(std::string_view section, std::string_view key) const {
    const auto foundSection = m_Sections.find(section);
    if (foundSection == m_Sections.end()) {
        return nullptr;
    }
    const auto found = foundSection->second.find(key);
    return found == foundSection->second.end() ? nullptr : &found->second;
}

void ConfigurationImpl::set(Section::Values& section, std::string_view key, std::string text, bool overwrite) {
    const auto found = section.find(key);
    if (found == section.end()) {
        section.emplace(key, Value({std::move(text)}));
    } else if (overwrite) {
        sectionLog.debug("Key '%s': overwrite %s with {\"%s\"}", found->first.c_str(), found->second.toString().c_str(),
                         text.c_str());
        found->second = Value({std::move(text)});
    } else {
        sectionLog.debug("Key '%s': not set with {\"%s\"}", found->first.c_str(), text.c_str());
    }
}

void ConfigurationImpl::append(Section::Values& section, std::string_view key, std::string text) {
    const auto found = section.find(key);
    Value& value = found != section.end() ? found->second : section[std::string(key)];
    value.m_Elements.push_back(std::move(text));
}

void ConfigurationImpl::dump() const {
    configurationLog.debug("Configuration contains %zu sections", m_Sections.size());
    for (const auto& [name, values] : m_Sections) {
        sectionLog.debug("Section %s contains %zu values", name.c_str(), values.size());
        for (const auto& [key, value] : values) {
            sectionLog.debug("%s.%s = %s", name.c_str(), key.c_str(), value.toString().c_str());
        }
    }
}

}  // namespace qo::base::config
