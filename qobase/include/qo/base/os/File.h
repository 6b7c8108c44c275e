#pragma once

#include <string>

namespace qo::base::os {

struct File {
    /// True for everything that can be read like a file, devices and pipes included; false for a directory.
    static bool exists(const std::string& path);
};

}  // namespace qo::base::os
