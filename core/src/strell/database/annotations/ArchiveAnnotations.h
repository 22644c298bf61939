#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "core/src/strell/database/annotations/AnnotationLog.h"
#include "core/src/strell/database/archives/PendingCuts.h"
#include "quarnel/strell/database/AnnotationActionArchive.h"
#include "quarnel/strell/protocol/ArchiveInformation.h"

namespace quarnel::strell {

/// The annotations of one archive: a log in memory whose changes are written to the action table.
class ArchiveAnnotations {
public:
    using Offset = AnnotationLog::Offset;
    /// Gives the payload store, or null, each time that it is needed.
    using PayloadStoreFinder = std::function<AnnotationPayloadArchive*()>;
    using Cancellation = std::function<bool()>;

    ArchiveAnnotations(const ArchiveInformation& archive, AnnotationActionArchive& table,
                       PayloadStoreFinder payloadStore)
        : _archiveID(archive.getID()),
          _table(table),
          _payloadStore(std::move(payloadStore)),
          _cuts(archive.getFilename()) {}

    /// Needs no lock, and never waits for one.
    PendingCuts& cuts() { return _cuts; }

    /// For all that follows, which needs the annotations to be ready.
    std::mutex& mutex() { return _mutex; }
    /// Loads the annotations if they are not, and has them follow the cuts. After a failure, or
    /// when `isCancelled`, that is left to the next call.
    bool makeReady(const Cancellation& isCancelled = [] { return false; });
    void unload() { _isLoaded = false; }
    /// The archive is gone: nothing makes its annotations ready again.
    void retire();
    const AnnotationLog& log() const { return _log; }

    unsigned int takeNextAnnotationID() { return _nextAnnotationID++; }
    /// Stores a copy of `annotation`. All but a `CREATE` must lie in its lifetime.
    bool add(AnnotationAction::EventEnum event, Offset offset, const Annotation& annotation,
             const std::string& payloadText = "");
    /// The actions leave the log whatever the table says; false when it refused any.
    bool remove(const AnnotationLog::Keys& keys);
    /// Makes the log and the table describe an archive that has lost its first `length` bytes.
    /// After a failure the log is as the table.
    bool cutFront(
        Offset length, const Cancellation& isCancelled = [] { return false; });

private:
    struct Rewrite {
        std::vector<const AnnotationAction*> restarted;  ///< In the log, with their payloads as is.
        AnnotationLog::Keys past;                        ///< To be removed.
    };

    bool load();
    bool hasFollowed(const PendingCuts::Cut& cut) const;
    /// Whether the actions have moved since the last one lay there.
    bool hasMovedFrom(Offset lastOffset) const;
    bool isAllowed(AnnotationAction::EventEnum event, Offset offset, unsigned int id) const;
    /// Replaces what happened to an annotation before `cut` by a `CREATE` there, if it is live. The
    /// rows in `rewrite` are left to be written together.
    bool restartAt(Offset cut, unsigned int id, Rewrite& rewrite);

    const ArchiveID _archiveID;
    AnnotationActionArchive& _table;
    const PayloadStoreFinder _payloadStore;
    PendingCuts _cuts;

    std::mutex _mutex;
    bool _isRetired = false;
    bool _isLoaded = false;
    unsigned int _nextAnnotationID = 0;
    AnnotationLog _log;
};

}  // namespace quarnel::strell
