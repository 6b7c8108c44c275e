#include <qo/base/config/Configuration.h>
#include <qo/base/log/Context.h>

#include <algorithm>
#include <mutex>
#include <vector>

namespace qo::base::config {

namespace {

struct Store {
    ConfigurationImpl main;

    std::mutex mutex;  // guards the list; never held while logging
    std::vector<std::shared_ptr<const ConfigurationImpl>> externals;
};

// Never destroyed: threads may read settings while the process exits.
Store& store() {
    static Store& instance = *new Store;
    return instance;
}

std::optional<Section> findSection(std::string_view name) {
    std::optional<Section> section = store().main.findSection(name);
    const std::lock_guard lock(store().mutex);
    for (const auto& external : store().externals) {
        if (!section) {
            section = external->findSection(name);
        }
    }
    return section;
}

}  // namespace

Section Configuration::getSection(std::string_view name) {
    return findSection(name).value_or(Section());
}

Section Configuration::getSection(const ConfigurationImpl& configuration, std::string_view name) {
    return configuration.getSection(name);
}

bool Configuration::hasSection(std::string_view name) {
    return findSection(name).has_value();
}

ConfigurationImpl::Sections Configuration::getSections() {
    ConfigurationImpl::Sections sections = store().main.getSections();
    const std::lock_guard lock(store().mutex);
    for (const auto& external : store().externals) {
        sections.merge(external->getSections());
    }
    return sections;
}

std::shared_ptr<ConfigurationImpl> Configuration::getMerged() {
    return std::make_shared<ConfigurationImpl>(getSections());
}

void Configuration::loadCommandLine(int argc, const char* const* argv, bool resolveUnknownToEmpty,
                                    bool expandEnvironment) {
    store().main.loadCommandLine(argc, argv, resolveUnknownToEmpty, expandEnvironment);
}

bool Configuration::loadFile(const std::string& path, bool scrambled) {
    return store().main.loadFile(path, scrambled);
}

bool Configuration::loadString(std::string_view text) {
    return store().main.loadString(text);
}

bool Configuration::loadStream(std::istream& stream, bool resolveUnknownToEmpty, bool expandEnvironment) {
    return store().main.loadStream(stream, resolveUnknownToEmpty, expandEnvironment);
}

void Configuration::clear() {
    store().main.clear();
}

void Configuration::dump() {
    store().main.dump(true);
}

void Configuration::writeTo(std::ostream& stream, bool skipIncludeKeys) {
    store().main.writeTo(stream, skipIncludeKeys);
}

bool Configuration::addExternal(const std::shared_ptr<const ConfigurationImpl>& configuration) {
    if (!configuration) {
        return false;
    }
    auto& externals = store().externals;
    std::unique_lock lock(store().mutex);
    if (std::find(externals.begin(), externals.end(), configuration) != externals.end()) {
        lock.unlock();
        log::contextOf<Configuration>().warn("external configuration already added");
        return false;
    }
    externals.push_back(configuration);
    lock.unlock();
    log::contextOf<Configuration>().debug("add external configuration");
    return true;
}

void Configuration::removeExternal(const std::shared_ptr<const ConfigurationImpl>& configuration) {
    auto& externals = store().externals;
    std::unique_lock lock(store().mutex);
    const auto found = std::find(externals.begin(), externals.end(), configuration);
    if (found == externals.end()) {
        lock.unlock();
        log::contextOf<Configuration>().warn("remove external configuration failed, given ptr not exist");
        return;
    }
    externals.erase(found);
    lock.unlock();
    log::contextOf<Configuration>().debug("remove external configuration");
}

}  // namespace qo::base::config
