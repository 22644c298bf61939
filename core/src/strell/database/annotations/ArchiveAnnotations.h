#pragma once

#include <functional>
#include <string>

#include "core/src/strell/database/annotations/AnnotationLog.h"
#include "quarnel/strell/database/AnnotationActionArchive.h"

namespace quarnel::strell {

/// The annotations of one archive: a log in memory whose changes are written to the action table.
class ArchiveAnnotations {
public:
    using Offset = AnnotationLog::Offset;
    /// Gives the payload store, or null, each time that it is needed.
    using PayloadStoreFinder = std::function<AnnotationPayloadArchive*()>;

    ArchiveAnnotations(const ArchiveID& archiveID, AnnotationActionArchive& table,
                       PayloadStoreFinder payloadStore)
        : _archiveID(archiveID), _table(table), _payloadStore(std::move(payloadStore)) {}

    bool load();
    const AnnotationLog& log() const { return _log; }

    unsigned int takeNextAnnotationID() { return _nextAnnotationID++; }
    /// Stores a copy of `annotation`. All but a `CREATE` must lie in its lifetime.
    bool add(AnnotationAction::EventEnum event, Offset offset, const Annotation& annotation,
             const std::string& payloadText = "");
    /// The actions leave the log whatever the table says; false when it refused any.
    bool remove(const AnnotationLog::Keys& keys);
    /// Makes the log describe an archive that has lost its first `length` bytes, at least one.
    bool cutFront(Offset length);

private:
    bool isAllowed(AnnotationAction::EventEnum event, Offset offset, unsigned int id) const;
    /// Replaces what happened to an annotation before `cut` by a `CREATE` there, if it is live.
    bool restartAt(Offset cut, unsigned int id);

    ArchiveID _archiveID;
    AnnotationActionArchive& _table;
    PayloadStoreFinder _payloadStore;
    unsigned int _nextAnnotationID = 0;
    AnnotationLog _log;
};

}  // namespace quarnel::strell
