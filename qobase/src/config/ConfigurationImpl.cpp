#include "Loader.h"

#include <qo/base/config/Configuration.h>
#include <qo/base/config/ConfigurationImpl.h>
#include <qo/base/log/Context.h>

#include <iterator>

namespace qo::base::config {

std::optional<Section> ConfigurationImpl::findSection(std::string_view name) const {
    const std::lock_guard lock(m_Mutex);
    const auto found = m_Sections.find(name);
    return found != m_Sections.end() ? std::optional(found->second) : std::nullopt;
}

Section ConfigurationImpl::findOrCreateSection(std::string_view name) {
    const std::lock_guard lock(m_Mutex);
    return m_Sections.try_emplace(std::string(name), std::string(name)).first->second;
}

ConfigurationImpl::Sections ConfigurationImpl::getSections() const {
    const std::lock_guard lock(m_Mutex);
    return m_Sections;
}

std::size_t ConfigurationImpl::getSectionCount() const {
    const std::lock_guard lock(m_Mutex);
    return m_Sections.size();
}

std::pair<std::string, std::optional<Section>> ConfigurationImpl::getSectionAt(std::size_t index) const {
    const std::lock_guard lock(m_Mutex);
    if (index >= m_Sections.size()) {
        return {};
    }
    return *std::next(m_Sections.begin(), static_cast<std::ptrdiff_t>(index));
}

void ConfigurationImpl::loadCommandLine(int argc, const char* const* argv, bool resolveUnknownToEmpty,
                                        bool expandEnvironment) {
    Loader(*this, {resolveUnknownToEmpty, expandEnvironment}).loadCommandLine(argc, argv);
}

bool ConfigurationImpl::loadFile(const std::string& path, bool scrambled) {
    return Loader(*this, {}).loadFile(path, scrambled);
}

bool ConfigurationImpl::loadString(std::string_view text) {
    return Loader(*this, {}).loadString(text);
}

bool ConfigurationImpl::loadStream(std::istream& stream, bool resolveUnknownToEmpty, bool expandEnvironment) {
    return Loader(*this, {resolveUnknownToEmpty, expandEnvironment}).loadStream(stream);
}

void ConfigurationImpl::clear() {
    const std::lock_guard lock(m_Mutex);
    m_Sections.clear();
}

void ConfigurationImpl::dump(bool withValues) const {
    const Sections sections = getSections();
    log::contextOf<Configuration>().debug("Configuration contains %zu sections", sections.size());
    if (withValues) {
        for (const auto& [name, section] : sections) {
            section.dump();
        }
    }
}

void ConfigurationImpl::writeTo(std::ostream& stream, bool skipIncludeKeys) const {
    for (const auto& [name, section] : getSections()) {
        section.writeTo(stream, skipIncludeKeys);
    }
}

}  // namespace qo::base::config
