#include <qo/app/manager/ManagerFactories.h>

#include <algorithm>

namespace qo::app::manager {

namespace {

// Made by the first static initialiser that registers something, and never destroyed: a deployment may outlive main().
std::vector<ManagerFactory>& factories() {
    static auto& list = *new std::vector<ManagerFactory>;
    return list;
}

}  // namespace

void ManagerFactories::add(ManagerFactory factory) {
    factories().push_back(std::move(factory));
}

void ManagerFactories::addAll(const std::vector<ManagerFactory>& factories) {
    std::for_each(factories.begin(), factories.end(), add);
}

void ManagerFactories::clear() {
    factories().clear();
}

const std::vector<ManagerFactory>& ManagerFactories::all() {
    return factories();
}

const ManagerFactory* ManagerFactories::find(const std::string& name) {
    const auto found =
        std::find_if(all().begin(), all().end(), [&](const ManagerFactory& factory) { return factory.name == name; });
    return found == all().end() ? nullptr : &*found;
}

}  // namespace qo::app::manager
