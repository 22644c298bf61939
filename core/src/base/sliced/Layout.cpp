#include "core/src/base/sliced/Layout.h"

#include <ctime>
#include <random>

#include "quarnel/base/FileUtilities.h"

namespace quarnel::sliced {

constexpr auto npos = std::string::npos;

NameParts::NameParts(const std::string& filename) : stem(filename) {
    const std::size_t dot = filename.find_last_of("./\\");
    if (dot != npos && filename[dot] == '.') {
        stem = filename.substr(0, dot);
        extension = filename.substr(dot + 1);
    }
    std::size_t separator = stem.rfind('/');
    if (separator == npos) separator = stem.rfind('\\');
    name = separator == npos ? stem : stem.substr(separator + 1);
}

std::string getDirectory(const std::string& path) {
    const std::size_t separator = path.find_last_of("/\\");
    return separator == npos ? std::string() : path.substr(0, separator);
}

std::string join(const std::string& directory, const std::string& name) {
    return directory.empty() ? name : directory + '/' + name;
}

std::string besideMaster(const std::string& masterFilename, const std::string& path) {
    const std::size_t separator = masterFilename.find_last_of("/\\");
    if (separator == npos || FileUtilities::isPathAbsolute(path)) return path;
    return masterFilename.substr(0, separator) + '/' + path;
}

std::string createFilename(const std::string& directory, const std::string& name,
                           const std::string& extension, const std::string& suffix) {
    return join(directory, name + '-' + suffix + (extension.empty() ? "" : '.' + extension));
}

Layout Layout::of(const std::string& filename) {
    const NameParts parts(filename);
    const bool master = parts.extension == "xml" || parts.extension == "XML";
    return {filename, master, parts.stem, parts.name, master ? "dat" : parts.extension};
}

std::string Layout::numberedPath(unsigned int number) const {
    return createFilename(sliceDirectory, sliceName, sliceExtension, std::to_string(number));
}

std::string Layout::unusedPath() const {
    std::random_device random;
    std::uniform_int_distribution<int> nonNegative;
    std::string path;
    do {
        const std::string suffix =
            std::to_string(std::time(nullptr)) + '-' + std::to_string(nonNegative(random));
        path = createFilename(sliceDirectory, sliceName, sliceExtension, suffix);
    } while (FileUtilities::fileExists(path));
    return path;
}

}  // namespace quarnel::sliced
