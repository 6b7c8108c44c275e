/*
 * Walks the entries of one directory without descending and passes over the kinds that the caller
 * excluded; errors end the walk instead of being thrown.
 */
#include <qo/base/os/DirectoryIterator.h>

namespace qo::base::os {

DirectoryIterator::DirectoryIterator(const std::string& path, bool includeFiles, bool includeDirectories)
    : m_IncludeFiles(includeFiles),
      m_IncludeDirectories(includeDirectories) {
    std::error_code error;
    m_Entry = std::filesystem::directory_iterator(path, error);
    // The first entry comes from the constructor, not from next(), so it needs its own check.
    if (isSkipped()) {
        next();
    }
}

void DirectoryIterator::next() {
    std::error_code error;  // a failure ends the iteration
    do {
        m_Entry.increment(error);
    } while (!error && isSkipped());
    if (error) {
        close();
    }
}

std::string DirectoryIterator::name() const {
    return isValid() ? m_Entry->path().filename().string() : std::string();
}

bool DirectoryIterator::isDirectory() const {
    std::error_code error;
    // A link to a directory doesn't count, which keeps recursive callers inside the tree.
    return isValid() && !m_Entry->is_symlink(error) && m_Entry->is_directory(error);
}

}  // namespace qo::base::os
