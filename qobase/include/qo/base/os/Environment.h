#pragma once

#include <optional>
#include <string>

namespace qo::base::os {

/// The environment variables of the process. Read them from any thread; set or unset one only while no other thread
/// uses the environment.
struct Environment {
    /// Empty if the variable isn't set.
    static std::string get(const std::string& name);

    /// Tells a variable that isn't set from an empty one.
    static std::optional<std::string> find(const std::string& name);

    static bool set(const std::string& name, const std::string& value);
    static bool unset(const std::string& name);
};

}  // namespace qo::base::os
