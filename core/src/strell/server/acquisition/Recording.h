#pragma once

#include <optional>

#include "core/src/strell/protocol/Outcome.h"
#include "core/src/strell/server/state/Tables.h"
#include "quarnel/strell/database/ArchiveManager.h"
#include "quarnel/strell/server/ServerMediaHandler.h"

namespace quarnel::strell {

/// An archive in the hands of a conduit, from its choice to its closing.
class Recording {
public:
    /// `isNew` says that the archive was created for this recording.
    Recording(ArchiveManager& manager, ArchiveInformation information, bool isNew)
        : _manager(manager), _information(std::move(information)), _isNew(isNew) {}
    /// Removes a new archive that never got under way, and one left empty if the manager says so.
    ~Recording();

    /// Makes the archive the conduit's, and opens it for appending. `takesDatagrams` says that what
    /// comes begins with a whole packet, so that a part of one before it can go.
    Outcome open(Recordings& recordings, unsigned int conduitNumber, ServerMediaHandler& handler,
                 bool takesDatagrams);
    void markUnderWay() { _isNew = false; }
    /// For an archive that another recording is about to continue.
    void keepIfEmpty() { _keepsEmpty = true; }

    /// Says that all which has been written so far is on the disk.
    void markSound() { _archive.getLength(_soundLength); }
    void markFailed();
    bool hasFailed() const { return _unsoundLength.has_value(); }
    /// Opens the archive anew, without the part of a block that was written when it failed.
    bool recover();

    Archive& getArchive() { return _archive; }
    ArchiveInformation& getInformation() { return _information; }
    unsigned long long getSoundLength() const { return _soundLength; }

private:
    Outcome initializeArchive(ServerMediaHandler& handler);

    ArchiveManager& _manager;
    ArchiveInformation _information;
    bool _isNew;
    bool _keepsEmpty = false;
    Claim _claim;
    Archive _archive;
    unsigned long long _soundLength = 0;
    std::optional<unsigned long long> _unsoundLength;  ///< What a failure left beyond that.
};

}  // namespace quarnel::strell
