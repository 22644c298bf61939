#include "capture/data/CapturePaths.h"

#include <filesystem>
#include <iomanip>
#include <sstream>

namespace Fenra::CapturePaths {

bool IsExistingFile(const std::string& path) {
    std::error_code error;
    const std::filesystem::file_status status = std::filesystem::status(path, error);
    return exists(status) && !is_directory(status);
}

std::string Beside(const std::string& referencePath, const std::string& storedPath) {
    const std::string name = storedPath.substr(storedPath.find_last_of("/\\") + 1);
    return std::filesystem::path(referencePath).parent_path() / name;
}

std::string Quoted(const std::string& path) {
    std::ostringstream text;
    text << std::quoted(path, '"', '&');
    return text.str();
}

}  // namespace Fenra::CapturePaths
