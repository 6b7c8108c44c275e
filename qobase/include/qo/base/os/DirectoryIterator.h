#pragma once

#include <filesystem>
#include <string>

namespace qo::base::os {

/// Walks the entries of one directory, without "." and "..". Everything but a directory counts as a file, also a
/// symbolic link to one. A directory that can't be read has no entries. Use it from one thread at a time.
///
///     for (DirectoryIterator entry("/etc", true, false); entry.isValid(); entry.next()) {
///         std::cout << entry.name() << '\n';
///     }
class DirectoryIterator {
public:
    DirectoryIterator(const std::string& path, bool includeFiles, bool includeDirectories);

    /// False after the last entry, and after close().
    bool isValid() const { return m_Entry != std::filesystem::directory_iterator(); }
    void next();
    void close() { m_Entry = {}; }

    /// Of the current entry; empty and false if there is none.
    std::string name() const;
    bool isDirectory() const;

private:
    bool isSkipped() const { return isValid() && !(isDirectory() ? m_IncludeDirectories : m_IncludeFiles); }

    const bool m_IncludeFiles;
    const bool m_IncludeDirectories;
    std::filesystem::directory_iterator m_Entry;
};

}  // namespace qo::base::os
