#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace qo::base::os {

/// Builds and takes apart paths as texts, with '/' as the separator. Never looks at the file system. Thread-safe.
struct Path {
    static bool isAbsolute(std::string_view path);

    /// "dir/" and "/name" give "dir/name". A second part that begins with '.' is taken for an extension: "file" and
    /// ".txt" give "file.txt". Use append() for what may be "..", "./name" or a hidden file.
    static std::string join(std::string_view first, std::string_view second);

    /// Adds components, each after one '/'.
    static void append(std::string& path, std::string_view component);
    static void append(std::string& path, const std::vector<std::string>& components);
    static std::string joinAll(const std::vector<std::string>& components);

    /// "/a//b" gives "/", "a" and "b".
    static std::vector<std::string> split(std::string_view path);

    /// Replaces each '\' by '/'.
    [[nodiscard]] static std::string toUnixSeparators(std::string_view path);

    /// The first that isn't empty of: the setting "main.path_temp", the variables TMPDIR, TMP and TEMP, "/tmp".
    static std::string getTempDirectory();

    /// Replaces each '%' by a random hexadecimal digit.
    static std::string makeUnique(std::string_view pattern);
};

}  // namespace qo::base::os
