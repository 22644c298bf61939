#include "core/src/strell/server/acquisition/Recording.h"

#include <filesystem>

namespace quarnel::strell {

namespace {

bool cutOffEnd(const std::string& slicedFile, unsigned long long count) {
    std::list<std::string> paths;
    if (!SlicedFile::getFilenames(paths, slicedFile)) return false;
    // A finished slice may have its length in the master file, and stays as it is.
    std::error_code error;
    const auto size = paths.empty() ? 0 : std::filesystem::file_size(paths.back(), error);
    if (!error && size > 0) {
        std::filesystem::resize_file(paths.back(), size - std::min<std::uintmax_t>(size, count),
                                     error);
    }
    return !error;
}

}  // namespace

Recording::~Recording() {
    unsigned long long length = 0;
    const bool isEmpty = _archive.isOpen() && _archive.getLength(length) && length == 0;
    _archive.close();
    _claim.reset();
    if (_isNew || (isEmpty && !_keepsEmpty && _manager.getEmptyArchiveRemovalEnabled())) {
        _manager.removeArchive(_information);
    }
}

Outcome Recording::open(Recordings& recordings, unsigned int conduitNumber,
                        ServerMediaHandler& handler) {
    _claim = recordings.claim(conduitNumber, _information.getID());
    if (!_claim) return failure("The archive is actively being written.");
    // Until it was claimed, a client could have removed it.
    if (!_isNew && !_manager.getArchive(_information.getID(), _information)) {
        return failure("The archive does not exist.");
    }
    if (Outcome initialized = initializeArchive(handler); !initialized) return initialized;
    if (!_manager.open(_archive)) return failure("Failed to open Archive.");
    return require(_archive.getLength(_soundLength), "Failed to get Archive length.");
}

void Recording::markFailed() {
    // Measured now: by the time of `recover`, old slices may have gone to make room.
    _archive.close();
    unsigned long long length = 0;
    _archive.getLength(length);
    _unsoundLength = length - std::min(length, _soundLength);
    _manager.open(_archive);
}

bool Recording::recover() {
    _archive.close();
    if (!cutOffEnd(_information.getFilename(), *_unsoundLength)) return false;
    _unsoundLength = 0;
    if (!_manager.open(_archive)) return false;
    markSound();
    _unsoundLength.reset();
    return true;
}

Outcome Recording::initializeArchive(ServerMediaHandler& handler) {
    if (!handler.getUseMasterFile()) {
        return require(_archive.initialize(_information), "Failed to initialize Archive (2).");
    }
    return require(_archive.initialize(_information, handler.getArchiveExtension(),
                                       handler.getArchiveSliceFilename(_information)),
                   "Failed to initialize Archive (1).");
}

}  // namespace quarnel::strell
