#include <qo/base/os/File.h>

#include <array>
#include <fstream>

namespace qo::base::os {

std::optional<std::string> File::read(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file) {
        return std::nullopt;
    }
    // By read(), which reports a failure; iterators and whatever else works on the buffer throw it.
    std::string content;
    std::array<char, 65536> buffer;
    while (file) {
        file.read(buffer.data(), buffer.size());
        content.append(buffer.data(), static_cast<std::size_t>(file.gcount()));
    }
    return file.bad() ? std::nullopt : std::optional(std::move(content));
}

}  // namespace qo::base::os
