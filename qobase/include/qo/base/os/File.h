#pragma once

#include <optional>
#include <string>

namespace qo::base::os {

struct File {
    /// The whole content; nothing for a directory and for what is missing or can't be read.
    static std::optional<std::string> read(const std::string& path);
};

}  // namespace qo::base::os
