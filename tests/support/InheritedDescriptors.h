#pragma once

#include <fcntl.h>

#include <filesystem>
#include <set>
#include <string>

/// What a program that this process starts now would inherit, such as "socket:[4711]" or the path of a file.
inline std::set<std::string> inheritedDescriptors() {
    std::set<std::string> targets;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
        std::error_code closedMeanwhile;
        const std::string target = std::filesystem::read_symlink(entry, closedMeanwhile);
        if (::fcntl(std::stoi(entry.path().filename()), F_GETFD) == 0 && !closedMeanwhile) {
            targets.insert(target);
        }
    }
    return targets;
}
