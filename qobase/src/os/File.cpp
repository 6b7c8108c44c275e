#include <qo/base/os/File.h>

#include <filesystem>

namespace qo::base::os {

bool File::exists(const std::string& path) {
    std::error_code error;
    const std::filesystem::file_status status = std::filesystem::status(path, error);
    return std::filesystem::exists(status) && !std::filesystem::is_directory(status);
}

}  // namespace qo::base::os
