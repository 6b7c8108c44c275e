#include "ConfigurationImpl.h"
#include "Loader.h"

#include <qo/base/config/Configuration.h>

#include <mutex>

namespace qo::base::config {

namespace {

std::mutex loadMutex;  // held for a whole load: none may lose what another one reads
std::mutex currentMutex;
std::shared_ptr<const ConfigurationImpl> current;  // guarded by currentMutex; null until the first load

std::shared_ptr<const ConfigurationImpl> getCurrent() {
    const std::lock_guard lock(currentMutex);
    return current;
}

void publish(std::shared_ptr<const ConfigurationImpl> configuration) {
    const std::lock_guard lock(currentMutex);
    current.swap(configuration);
}

// Lets `load` add to a copy of the settings, so that nobody ever reads half of them.
template <typename Load>
void addToCurrent(Load load) {
    const std::lock_guard lock(loadMutex);
    const auto previous = getCurrent();
    const auto next = previous ? std::make_shared<ConfigurationImpl>(*previous) : std::make_shared<ConfigurationImpl>();
    ConfigurationImpl::Loader loader(*next);
    load(loader);
    publish(next);
}

}  // namespace

Section Configuration::getSection(std::string_view name) {
    const auto configuration = getCurrent();
    if (!configuration) {
        return {};
    }
    const auto found = configuration->getSections().find(name);
    if (found == configuration->getSections().end()) {
        return {};
    }
    return Section({configuration, &found->second});
}

void Configuration::loadCommandLine(int argc, const char* const* argv) {
    addToCurrent([&](auto& loader) { loader.loadCommandLine(argc, argv); });
}

bool Configuration::loadFile(const std::string& path, bool scrambled) {
    bool isLoaded = false;
    addToCurrent([&](auto& loader) { isLoaded = loader.loadFile(path, scrambled); });
    return isLoaded;
}

void Configuration::loadString(std::string_view text) {
    addToCurrent([&](auto& loader) { loader.loadString(text); });
}

void Configuration::clear() {
    const std::lock_guard lock(loadMutex);
    publish(nullptr);
}

void Configuration::dump() {
    if (const auto configuration = getCurrent()) {
        configuration->dump();
    }
}

}  // namespace qo::base::config
