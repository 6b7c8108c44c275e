#pragma once

#include <cstddef>
#include <cstdint>
#include <iosfwd>
#include <optional>
#include <string>
#include <string_view>

namespace qo::base::os {

/// Operations on files; everything but a directory counts as one. They report failure by their result alone: none
/// throws or logs. Thread-safe.
struct File {
    /// Follows symbolic links.
    static bool exists(const std::string& path);

    /// In bytes; -1 if the path can't be examined.
    static std::int64_t size(const std::string& path);

    /// The whole content. Nothing if the file can't be read or holds more than `maximumSize` bytes.
    static std::optional<std::string> read(const std::string& path, std::size_t maximumSize = 16 * 1024 * 1024);

    /// The next `count` bytes; fewer if the stream ends or fails before.
    static std::string readUpTo(std::istream& stream, std::size_t count);

    static bool remove(const std::string& path);

    /// Fails if `to` exists.
    static bool rename(const std::string& from, const std::string& to);

    /// Replaces a file named `to`, unless that is `from` itself.
    static bool copy(const std::string& from, const std::string& to);

    struct PathParts {
        std::string directory;  // with its last '/'
        std::string name;
        std::string extension;  // with its '.'
    };

    /// "a/b.c" gives "a/", "b" and ".c". Takes '\' for '/'.
    static PathParts splitPath(std::string_view path);

    /// By the extension, in any case; "application/octet-stream" if it is unknown.
    static std::string getMimeType(std::string_view path);
};

}  // namespace qo::base::os
