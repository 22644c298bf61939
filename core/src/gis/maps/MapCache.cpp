/*
 * Stores and loads the images of map requests in one directory, which initialize has to set first.
 * The mutex guards the directory and its flag; storeImage and loadImage work on a copy of the
 * path, so files are read and written without the lock and a reset meanwhile does not change the
 * path in use.
 */
#include "quarnel/gis/maps/MapCache.h"

#include "quarnel/base/FileUtilities.h"
#include "quarnel/gis/maps/MapRequest.h"

namespace quarnel::gis {

MapCache::~MapCache() = default;

bool MapCache::initialize(const std::string& directory) {
    if (directory.empty()) return false;
    const std::lock_guard lock(_mutex);
    _directory =
        directory.ends_with('/') || directory.ends_with('\\') ? directory : directory + '/';
    // On failure the directory is still remembered for getDirectory, while getUsableDirectory
    // gives an empty string.
    _initialized =
        FileUtilities::directoryExists(directory) || FileUtilities::createDirectory(directory);
    return _initialized;
}

bool MapCache::isInitialized() const {
    return !getUsableDirectory().empty();
}

void MapCache::reset() {
    const std::lock_guard lock(_mutex);
    _directory.clear();
    _initialized = false;
}

std::string MapCache::getDirectory() const {
    const std::lock_guard lock(_mutex);
    return _directory;
}

std::string MapCache::getUsableDirectory() const {
    const std::lock_guard lock(_mutex);
    return _initialized ? _directory : std::string();
}

bool MapCache::storeImage(MapRequest* request) {
    const std::string directory = getUsableDirectory();
    return request && !directory.empty() && request->writeImage(directory);
}

bool MapCache::loadImage(MapRequest* request) {
    const std::string directory = getUsableDirectory();
    return request && !directory.empty() && request->tryReadImage(directory);
}

}  // namespace quarnel::gis
