/*
 * Examines, reads, moves, copies and deletes single files, and takes their paths apart. A file
 * here is whatever exists and isn't a directory, so devices and pipes count as well. An existing
 * target makes rename() fail, whereas copy() replaces it.
 */
#include <qo/base/os/Directory.h>
#include <qo/base/os/File.h>
#include <qo/base/os/Path.h>
#include <qo/base/strings/Text.h>

#include <sys/stat.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <utility>

namespace qo::base::os {

namespace fs = std::filesystem;

// Links are followed, so one whose target is missing doesn't exist.
bool File::exists(const std::string& path) {
    std::error_code error;
    const fs::file_status status = fs::status(path, error);
    return fs::exists(status) && !fs::is_directory(status);
}

// Returns -1 if the file can't be examined, which keeps a failure apart from an empty file.
std::int64_t File::size(const std::string& path) {
    struct stat64 status {};
    return stat64(path.c_str(), &status) == 0 ? status.st_size : -1;
}

// Gives the whole content or nothing: with a maximum of 10, a file of 10 bytes is returned and one
// of 11 is not.
std::optional<std::string> File::read(const std::string& path, std::size_t maximumSize) {
    std::ifstream file(path, std::ios::binary);
    if (!file) {
        return std::nullopt;
    }
    std::string content = readUpTo(file, maximumSize);
    // At exactly the maximum size the stream hasn't met the end yet, so peek() has to look for it.
    // After a read error peek() returns eof too, hence the check of bad().
    const bool isComplete = file.peek() == std::ifstream::traits_type::eof() && !file.bad();
    return isComplete ? std::optional(std::move(content)) : std::nullopt;
}

// By read(), which reports a failure in the stream's state; stream iterators throw it.
std::string File::readUpTo(std::istream& stream, std::size_t count) {
    std::string content;
    while (stream && content.size() < count) {
        const std::size_t size = content.size();
        // Growing by 64 KiB at a time ties the memory to what the stream delivers, not to a large
        // maximum.
        const std::size_t chunk = std::min<std::size_t>(count - size, 65536);
        content.resize(size + chunk);
        stream.read(&content[size], static_cast<std::streamsize>(chunk));
        // The last chunk is usually short, so the unread rest is cut off again.
        content.resize(size + static_cast<std::size_t>(stream.gcount()));
    }
    return content;
}

bool File::remove(const std::string& path) {
    return exists(path) && std::remove(path.c_str()) == 0;
}

bool File::rename(const std::string& from, const std::string& to) {
    return exists(from) && !exists(to) && !Directory::exists(to) && std::rename(from.c_str(), to.c_str()) == 0;
}

bool File::copy(const std::string& from, const std::string& to) {
    std::error_code error;
    // The test for the same file must come before remove(to), or copying a file onto itself would
    // delete it. The old target has to go, as copy_file() without options refuses to overwrite.
    if (!fs::is_regular_file(from, error) || fs::equivalent(from, to, error) || (exists(to) && !remove(to))) {
        return false;
    }
    return fs::copy_file(from, to, error);
}

// "a\b.tar.gz" gives "a/", "b.tar" and ".gz". Joined together, the parts are the path with Unix
// separators.
File::PathParts File::splitPath(std::string_view path) {
    const std::string text = Path::toUnixSeparators(path);
    const std::size_t nameBegin = text.rfind('/') + 1;  // npos + 1 is 0
    const std::string name = text.substr(nameBegin);
    // Without a dot, rfind() returns npos, which becomes the length of the name and leaves the
    // extension empty.
    const std::size_t dot = std::min(name.rfind('.'), name.size());
    return {text.substr(0, nameBegin), name.substr(0, dot), name.substr(dot)};
}

std::string File::getMimeType(std::string_view path) {
    static constexpr std::pair<std::string_view, const char*> types[] = {
        {".txt", "text/plain"},    {".json", "application/json"}, {".csv", "text/csv"},   {".bmp", "image/bmp"},
        {".jpg", "image/jpeg"},    {".jpeg", "image/jpeg"},       {".png", "image/png"},  {".gif", "image/gif"},
        {".svg", "image/svg+xml"}, {".ktx", "image/ktx"},         {".tif", "image/tiff"}, {".tiff", "image/tiff"},
    };
    // The table is in lower case, so ".JPG" is found as ".jpg".
    const std::string wanted = strings::toLower(splitPath(path).extension);
    for (const auto& [extension, type] : types) {
        if (extension == wanted) {
            return type;
        }
    }
    return "application/octet-stream";
}

}  // namespace qo::base::os
