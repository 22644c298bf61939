#pragma once

#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "core/src/strell/database/annotations/AnnotationLog.h"
#include "core/src/strell/database/archives/PendingCuts.h"
#include "quarnel/strell/database/AnnotationActionArchive.h"
#include "quarnel/strell/protocol/ArchiveInformation.h"

namespace quarnel::strell {

/// The annotations of one archive: a log in memory whose changes are written to the action table.
/// When the archive has lost its first slice, the log follows at once, and the table in short
/// steps.
class ArchiveAnnotations {
public:
    using Offset = AnnotationLog::Offset;
    using Keys = AnnotationLog::Keys;
    /// Gives the payload store, or null, each time that it is needed.
    using PayloadStoreFinder = std::function<AnnotationPayloadArchive*()>;

    ArchiveAnnotations(const ArchiveInformation& archive, AnnotationActionArchive& table,
                       PayloadStoreFinder payloadStore)
        : _archiveID(archive.getID()),
          _table(table),
          _payloadStore(std::move(payloadStore)),
          _cuts(archive.getFilename()) {}

    /// Needs no lock, and never waits for one.
    PendingCuts& cuts() { return _cuts; }
    /// Runs `look` on the log, without a lock of the caller's. It waits for the database only until
    /// the annotations are loaded; false when they cannot be.
    bool view(const std::function<bool(const AnnotationLog&)>& look);
    /// Has the table follow the cuts, and leaves time for others in between.
    bool catchUpInSteps();
    /// Lives until a task that will call it begins; for the `AnnotationManager`.
    std::weak_ptr<int> waitingTask;

    /// For all that follows; held while the database works.
    std::mutex& mutex() { return _mutex; }
    /// Loads the annotations if they are not.
    bool makeReady();
    /// Has `makeReady` load them anew.
    void doubt() { _isInDoubt = true; }
    /// The archive is gone: nothing makes its annotations ready again.
    void retire();

    // These need the annotations to be ready.

    /// Stores a copy of `annotation` and gives its ID, which is a new one for a `CREATE`. All
    /// others must lie in its lifetime. `position` is an offset at any time, plus `cuts().start()`
    /// then.
    std::optional<unsigned int> add(AnnotationAction::EventEnum event, Offset position,
                                    const Annotation& annotation, const std::string& payloadText);
    /// The actions leave the log whatever the table says; false when it refused any.
    bool remove(const std::function<Keys(const AnnotationLog&)>& choose);
    /// Has the table follow the cuts. What fails is tried again the next time.
    bool catchUp();

private:
    /// An annotation that begins anew or has ended, since a slice is gone. The offsets are the
    /// table's.
    struct Restart {
        /// At the cut with its state there, in place of the action that has its payload; null if it
        /// has ended.
        AnnotationAction::Owner creation;
        Offset previousOffset = 0;                  ///< Of that action.
        std::vector<AnnotationAction::Owner> past;  ///< To be removed.
    };
    /// What the table has yet to do for a cut that the log has followed.
    struct Arrear {
        Offset length;
        std::vector<Restart> restarts;
    };

    bool load();
    bool isAllowed(AnnotationAction::EventEnum event, Offset offset, unsigned int id) const;

    /// Has the log follow the cuts, under its lock.
    void followInLog();
    Restart restartAt(Offset cut, unsigned int id);

    /// The next thing that the table has to follow, or null.
    Arrear* nextArrear();
    /// Does a step of it.
    bool reduce(Arrear& arrear);
    /// Takes what it has written off the list.
    bool writePortion(std::vector<Restart>& restarts);
    bool write(std::span<const Restart> restarts, AnnotationPayloadArchive* payloadStore);
    /// For the next cut, and once only.
    bool moveTable(Offset length);
    /// Whether it has moved already, which a kill or a failure may hide; nothing when the database
    /// does not answer.
    std::optional<bool> hasTableFollowed();

    const ArchiveID _archiveID;
    AnnotationActionArchive& _table;
    const PayloadStoreFinder _payloadStore;
    PendingCuts _cuts;

    std::mutex _mutex;
    unsigned int _nextAnnotationID = 0;
    bool _isInDoubt = false;  ///< The table may hold something else than the log.

    /// Taken last and never held while the database works. It guards all that follows, whose
    /// changes need both locks, but for those of `followInLog`.
    std::mutex _logMutex;
    bool _isRetired = false;
    bool _isLoaded = false;
    bool _movesPayloads = false;  ///< The payload store finds its rows by their offsets.
    AnnotationLog _log;
    std::list<Arrear> _arrears;  ///< One for each of the first cuts.
};

}  // namespace quarnel::strell
