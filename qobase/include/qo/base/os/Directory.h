#pragma once

#include <qo/base/strings/Text.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace qo::base::os {

/// Operations on directories. A symbolic link inside a directory counts as a file, and is never entered. They report
/// failure by their result alone: none throws or logs. Thread-safe.
struct Directory {
    /// The working directory of the process; empty if it can't be read.
    static std::string getCurrent();
    static bool setCurrent(const std::string& path);

    static bool exists(const std::string& path);

    /// Also true for what is no directory or can't be opened.
    static bool isEmpty(const std::string& path);

    /// The bytes of all files in and below the directory.
    static std::uint64_t size(const std::string& path);

    /// In bytes, of the file system that holds the path. False, and three zeros, on failure.
    static bool getSpace(const std::string& path, std::uint64_t& free, std::uint64_t& capacity,
                         std::uint64_t& available);

    /// Creates missing parents too, all with mode 0755. False if the directory exists already.
    static bool create(const std::string& path);

    /// Fails if `to` exists.
    static bool rename(const std::string& from, const std::string& to);

    /// Removes the directory and all in it. If the working directory is among that, changes it to "/" first.
    static bool remove(const std::string& path);

    /// Keeps the directory itself. Goes on after a failure.
    static bool removeContents(const std::string& path);

    /// Names without their directory, in no particular order.
    static std::vector<std::string> listFiles(const std::string& path);
    static std::vector<std::string> listDirectories(const std::string& path);
    static std::vector<std::string> listEnding(const std::string& path, std::string_view ending,
                                               strings::Case = strings::Case::sensitive);

    /// "/a/b/" gives "b".
    static std::string getName(std::string_view path);

    /// "/a/b/" and ".old" give "/a/b.old".
    static std::string withSuffix(std::string_view path, std::string_view suffix);
};

}  // namespace qo::base::os
