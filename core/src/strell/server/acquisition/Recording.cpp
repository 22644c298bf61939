#include "core/src/strell/server/acquisition/Recording.h"

namespace quarnel::strell {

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
    return require(_archive.getLength(_initialLength), "Failed to get Archive length.");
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
