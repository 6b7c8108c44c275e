/*
 * Reads and changes the process environment; find() tells an unset variable from an empty one,
 * get() doesn't.
 */
#include <qo/base/os/Environment.h>

#include <cstdlib>

namespace qo::base::os {

std::string Environment::get(const std::string& name) {
    return find(name).value_or("");
}

std::optional<std::string> Environment::find(const std::string& name) {
    const char* const value = std::getenv(name.c_str());
    // Copied at once, since a later set() or unset() may invalidate the pointer.
    return value ? std::optional<std::string>(value) : std::nullopt;
}

bool Environment::set(const std::string& name, const std::string& value) {
    return setenv(name.c_str(), value.c_str(), 1) == 0;
}

bool Environment::unset(const std::string& name) {
    return unsetenv(name.c_str()) == 0;
}

}  // namespace qo::base::os
