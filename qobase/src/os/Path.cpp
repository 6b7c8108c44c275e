/*
 * Joins and splits paths as plain strings, without asking the file system whether they exist, and
 * also finds the directory for temporary files and fills in random names. A later component that
 * starts with '/' isn't taken as a new root: it loses that separator and goes below what precedes
 * it.
 */
#include <qo/base/config/Configuration.h>
#include <qo/base/os/Environment.h>
#include <qo/base/os/Path.h>
#include <qo/base/strings/Text.h>

#include <algorithm>
#include <random>

namespace qo::base::os {

namespace {

std::string_view withoutLeadingSeparator(std::string_view path) {
    return path.substr(Path::isAbsolute(path) ? 1 : 0);
}

}  // namespace

bool Path::isAbsolute(std::string_view path) {
    return strings::startsWith(path, "/");
}

// An empty part leaves the other unchanged. A second part that starts with a dot gets no
// separator, so "a/b" and ".txt" give "a/b.txt"; append() would make it "a/b/.txt".
std::string Path::join(std::string_view first, std::string_view second) {
    if (first.empty() || second.empty()) {
        return std::string(first).append(second);
    }
    first.remove_suffix(first.back() == '/' ? 1 : 0);
    second = withoutLeadingSeparator(second);
    return std::string(first).append(strings::startsWith(second, ".") ? "" : "/").append(second);
}

void Path::append(std::string& path, std::string_view component) {
    // An empty path gets no separator, or a relative path would become absolute.
    if (!path.empty() && path.back() != '/') {
        path += '/';
    }
    path += withoutLeadingSeparator(component);
}

void Path::append(std::string& path, const std::vector<std::string>& components) {
    for (const std::string& component : components) {
        append(path, component);
    }
}

std::string Path::joinAll(const std::vector<std::string>& components) {
    if (components.empty()) {
        return {};
    }
    // The first component is taken as it stands, so a leading "/" survives.
    std::string path = components.front();
    append(path, std::vector(components.begin() + 1, components.end()));
    return path;
}

// "/a//b" gives "/", "a" and "b". The root is a component of its own, so joinAll() can rebuild an
// absolute path.
std::vector<std::string> Path::split(std::string_view path) {
    std::vector<std::string> components = strings::split(path, "/", strings::EmptyPieces::skip);
    if (isAbsolute(path)) {
        components.insert(components.begin(), "/");
    }
    return components;
}

std::string Path::toUnixSeparators(std::string_view path) {
    std::string converted(path);
    std::replace(converted.begin(), converted.end(), '\\', '/');
    return converted;
}

std::string Path::getTempDirectory() {
    std::string directory = config::Configuration::getSection("main").getString("path_temp");
    for (const char* const variable : {"TMPDIR", "TMP", "TEMP"}) {
        // The first value that isn't empty wins, the configured one before the variables; a
        // variable that is set but empty is passed over.
        if (directory.empty()) {
            directory = Environment::get(variable);
        }
    }
    return directory.empty() ? "/tmp" : directory;
}

// Not by rand(): its sequence belongs to the application.
std::string Path::makeUnique(std::string_view pattern) {
    std::random_device random;
    std::string path(pattern);
    for (char& character : path) {
        if (character == '%') {
            // Each '%' becomes one of 16 digits, so four of them allow 65,536 names. Whether the
            // name is still free is left to the caller.
            character = "0123456789abcdef"[random() & 0xF];
        }
    }
    return path;
}

}  // namespace qo::base::os
