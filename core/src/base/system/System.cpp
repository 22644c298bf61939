#include "quarnel/base/System.h"

#include <filesystem>

namespace quarnel {

std::string System::getVersion() {
    return std::to_string(getMajorNumber()) + '.' + std::to_string(getMinorNumber()) + '.' +
           std::to_string(getRevisionNumber());
}

unsigned int System::getMajorNumber() {
    return 3;
}

unsigned int System::getMinorNumber() {
    return 4;
}

unsigned int System::getRevisionNumber() {
    return 1;
}

unsigned int System::getBuildNumber() {
    return 1;
}

std::string getExecutablePath() {
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/exe", error);
}

std::string getExecutableDirectory() {
    const std::string directory = std::filesystem::path(getExecutablePath()).parent_path();
    return directory.empty() ? "." : directory;
}

}  // namespace quarnel
