/*
 * Queries, lists, creates, renames and deletes directories, with failures reported by return
 * value. The listings run through DirectoryIterator, to which a directory that can't be opened
 * looks like an empty one. The deletions end in removeAll(). The working directory belongs to the
 * whole process, so setCurrent(), and remove() when it has to leave the directory, affect all
 * threads.
 */
#include <qo/base/os/Directory.h>
#include <qo/base/os/DirectoryIterator.h>
#include <qo/base/os/File.h>
#include <qo/base/os/Path.h>

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>

namespace qo::base::os {

namespace fs = std::filesystem;

namespace {

std::vector<std::string> list(const std::string& path, bool includeFiles, bool includeDirectories) {
    std::vector<std::string> names;
    for (DirectoryIterator entry(path, includeFiles, includeDirectories); entry.isValid(); entry.next()) {
        names.push_back(entry.name());
    }
    return names;
}

// A path that doesn't exist counts as removed, and a symbolic link is removed without its target.
bool removeAll(const std::string& path) {
    std::error_code error;
    fs::remove_all(path, error);
    return !error;
}

}  // namespace

// Empty if the working directory can't be determined.
std::string Directory::getCurrent() {
    std::error_code error;
    return fs::current_path(error).string();
}

bool Directory::setCurrent(const std::string& path) {
    return chdir(path.c_str()) == 0;
}

bool Directory::exists(const std::string& path) {
    std::error_code error;
    return fs::is_directory(path, error);
}

bool Directory::isEmpty(const std::string& path) {
    return !DirectoryIterator(path, true, true).isValid();
}

std::uint64_t Directory::size(const std::string& path) {
    std::uint64_t sum = 0;
    for (DirectoryIterator entry(path, true, true); entry.isValid(); entry.next()) {
        const std::string entryPath = Path::joinAll({path, entry.name()});
        // isDirectory() is false for links, so a cycle of links can't recurse forever.
        // File::size() gives -1 on failure, which must not be subtracted from the sum.
        sum += entry.isDirectory() ? size(entryPath) : std::max<std::int64_t>(File::size(entryPath), 0);
    }
    return sum;
}

bool Directory::getSpace(const std::string& path, std::uint64_t& free, std::uint64_t& capacity,
                         std::uint64_t& available) {
    std::error_code error;
    const fs::space_info space = fs::space(path, error);
    // On an error the fields of space hold the largest possible value, which would read as endless
    // room.
    free = error ? 0 : space.free;
    capacity = error ? 0 : space.capacity;
    available = error ? 0 : space.available;
    return !error;
}

// Creates missing parents too: for "/a/b" the loop tries "/", "/a" and "/a/b". Returns false if
// the directory is already there; after a failure, the parents made so far remain.
bool Directory::create(const std::string& path) {
    if (path.empty() || exists(path)) {
        return false;
    }
    std::string current = Path::isAbsolute(path) ? "/" : "";
    for (const std::string& component : Path::split(path)) {
        Path::append(current, component);
        // mkdir() also fails for a parent that exists, or that another process has just made; both
        // are fine as long as a directory is there.
        if (mkdir(current.c_str(), 0755) != 0 && !exists(current)) {
            return false;
        }
    }
    return true;
}

// The target must be free, because std::rename() would silently replace an empty directory.
bool Directory::rename(const std::string& from, const std::string& to) {
    return exists(from) && !exists(to) && !File::exists(to) && std::rename(from.c_str(), to.c_str()) == 0;
}

bool Directory::remove(const std::string& path) {
    // Resolved first: a relative path would name another directory once the working directory has changed.
    std::error_code error;
    // A link is made absolute but not followed, or its target would be deleted in its place.
    const bool isLink = fs::is_symlink(path, error);
    const std::string resolved = (isLink ? fs::absolute(path, error) : fs::canonical(path, error)).string();
    if (!exists(resolved)) {
        return false;
    }
    // The slash at both ends makes the comparison stop at a whole component: "/tmp/ab/" doesn't
    // start with "/tmp/a/". The process leaves the directory before it is deleted, so that its
    // working directory stays valid.
    const bool holdsCurrent = strings::startsWith(withSuffix(getCurrent(), "/"), withSuffix(resolved, "/"));
    return (!holdsCurrent || setCurrent("/")) && removeAll(resolved);
}

bool Directory::removeContents(const std::string& path) {
    bool allRemoved = exists(path);
    // The names are collected before the first removal, so the iteration doesn't run over a
    // changing directory. After a failure the other entries are still removed.
    for (const std::string& name : list(path, true, true)) {
        allRemoved &= removeAll(Path::joinAll({path, name}));
    }
    return allRemoved && access(path.c_str(), R_OK) == 0;  // what can't be read only looks empty
}

std::vector<std::string> Directory::listFiles(const std::string& path) {
    return list(path, true, false);
}

std::vector<std::string> Directory::listDirectories(const std::string& path) {
    return list(path, false, true);
}

std::vector<std::string> Directory::listEnding(const std::string& path, std::string_view ending, strings::Case mode) {
    std::vector<std::string> names = listFiles(path);
    const auto endsOtherwise = [&](const std::string& name) { return !strings::endsWith(name, ending, mode); };
    names.erase(std::remove_if(names.begin(), names.end(), endsOtherwise), names.end());
    return names;
}

// "/a/b/" gives "b", and "/" gives an empty name.
std::string Directory::getName(std::string_view path) {
    path = strings::trimRight(path, "/");
    return std::string(path.substr(path.rfind('/') + 1));  // npos + 1 is 0
}

// One slash at the end is replaced by the suffix, so "/" with the suffix "/" stays "/".
std::string Directory::withSuffix(std::string_view path, std::string_view suffix) {
    path.remove_suffix(strings::endsWith(path, "/") ? 1 : 0);
    return std::string(path).append(suffix);
}

}  // namespace qo::base::os
