#pragma once

#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/strell/database/AnnotationActionArchive.h"
#include "quarnel/strell/database/ArchiveHost.h"
#include "quarnel/strell/protocol/ArchiveInformation.h"
#include "quarnel/strell/protocol/Command.h"
#include "quarnel/strell/protocol/MediaSource.h"

namespace quarnel::strell {

class ArchiveAnnotations;
class Worker;

/// Owns a server's annotations. It keeps the actions of each archive in memory from their first
/// use on, writes every change through to the action table, and replays them at any offset. Safe
/// to share between threads, of which none waits for what another does to a different archive; it
/// works once a server has been initialized with it.
///
/// Result lists must be empty. They receive copies, which `AnnotationAction::deallocate` frees.
class QUARNEL_API AnnotationManager {
public:
    using Actions = std::list<AnnotationAction*>;

    /// `actionArchive` is borrowed.
    explicit AnnotationManager(AnnotationActionArchive* actionArchive);
    ~AnnotationManager();

    AnnotationActionArchive* getAnnotationActionArchive() const { return _actionArchive; }
    /// Null when the service is unknown or has none.
    AnnotationPayloadArchive* getAnnotationPayloadArchive(const std::string& serviceID) const;

    /// Gives `annotation` its ID. `payloadText` is for the service's payload store.
    bool create(Annotation& annotation, const ArchiveID& archiveID, unsigned long long offset,
                const std::string& payloadText);
    /// These three need the annotation to be live at `offset`; `clear` also takes its end.
    bool move(const ArchiveID& archiveID, unsigned long long offset, unsigned int annotationID,
              const Point<int>& position);
    bool modify(const ArchiveID& archiveID, unsigned long long offset, const Annotation& annotation,
                const std::string& payloadText);
    bool clear(const Annotation& annotation, const ArchiveID& archiveID, unsigned long long offset);

    /// For each annotation the action that a player at `offset` crossed last, the nearest first.
    /// In reverse that is its earliest action from `offset` on, turned into the one that undoes
    /// it. When `withStatus`, `statuses` receives what `getStatus` gives.
    void query(const ArchiveID& archiveID, unsigned long long offset,
               MediaSource::DirectionEnum direction, Actions& actions, bool withStatus,
               Actions& statuses);
    /// The actions in [from, to), in order; when `reverse`, each turned into the one that undoes
    /// it.
    bool query(const ArchiveID& archiveID, unsigned long long from, unsigned long long to,
               Actions& actions, bool reverse);
    /// A `STATUS` of each annotation that is live at `offset`, in the order of their creation;
    /// when `clearedOnly`, of those that are cleared later.
    bool getStatus(const ArchiveID& archiveID, unsigned long long offset, Actions& statuses,
                   bool clearedOnly);
    bool getAnnotationActions(const ArchiveID& archiveID, Actions& actions);

    /// Each is false when a row stays in the action table, though its action has left memory.
    bool removeAnnotationActions(const ArchiveID& archiveID);
    bool removeAnnotation(const ArchiveID& archiveID, unsigned int annotationID);
    /// Removing a `CREATE` removes the whole annotation.
    bool removeAnnotationAction(const ArchiveID& archiveID, const AnnotationAction& action);
    /// Loads the archive's actions anew.
    bool refreshAnnotationActions(const ArchiveID& archiveID);

    /// The same operations for an archive with a numeric ID.
    void query(unsigned int archive, unsigned long long offset,
               MediaSource::DirectionEnum direction, Actions& actions, bool withStatus,
               Actions& statuses) {
        query(ArchiveID(archive), offset, direction, actions, withStatus, statuses);
    }
    bool query(unsigned int archive, unsigned long long from, unsigned long long to,
               Actions& actions, bool reverse) {
        return query(ArchiveID(archive), from, to, actions, reverse);
    }
    bool getStatus(unsigned int archive, unsigned long long offset, Actions& statuses,
                   bool clearedOnly) {
        return getStatus(ArchiveID(archive), offset, statuses, clearedOnly);
    }
    bool getAnnotationActions(unsigned int archive, Actions& actions) {
        return getAnnotationActions(ArchiveID(archive), actions);
    }
    bool removeAnnotationActions(unsigned int archive) {
        return removeAnnotationActions(ArchiveID(archive));
    }
    bool refreshAnnotationActions(unsigned int archive) {
        return refreshAnnotationActions(ArchiveID(archive));
    }

    /// Runs a client's `Command::ANNOTATION`, and puts the annotation's ID into its reply.
    bool handleCommand(Command& command);
    /// Follows the loss of an archive's first `length` bytes: annotations that ended there go,
    /// those that live across the cut begin at 0 with their state at the cut, and all else moves.
    bool handleArchiveSliceRemoval(const ArchiveID& archiveID, unsigned long long length);

private:
    friend class AnnotationDeliverer;
    friend class ArchiveHost;
    friend class ArchiveManager;

    /// What a player last asked, so that it need be told only what may have changed since.
    struct Cursor {
        unsigned long long offset = 0;
        MediaSource::DirectionEnum direction = MediaSource::FORWARD;
        unsigned long long revision = 0;  ///< 0 before the first question.
    };

    void setServer(ArchiveHost* server);
    /// `query` by offset, which may leave out annotations whose answer is that at `cursor`.
    void advance(Cursor& cursor, const ArchiveID& archiveID, unsigned long long offset,
                 MediaSource::DirectionEnum direction, Actions& actions, Actions* statuses);
    /// Runs `removeFirstSlice`, which gives the slice's length, and has the annotations follow as
    /// `handleArchiveSliceRemoval` does, but the tables in the background.
    bool cutArchive(const ArchiveInformation& archive,
                    const std::function<bool(unsigned long long&)>& removeFirstSlice);
    /// Has the tables follow the loss of slices in the background.
    void followCuts(const std::shared_ptr<ArchiveAnnotations>& archive);
    /// Ends the loading of archives and the work in the background, until `setServer` is called
    /// again. What is left of it is done when it is next needed.
    void rest();
    /// Drops an archive that is gone from memory.
    void forget(const ArchiveID& archiveID);

    bool isReady(const char* method) const;
    /// Runs `look` on the archive's log; false when it cannot be loaded.
    template <class Look>
    bool view(const ArchiveID& archiveID, Look look);
    /// Runs `work` on the archive's annotations under their lock; false when they cannot be loaded.
    template <class Work>
    bool withArchive(const ArchiveID& archiveID, Work work);
    /// Gives the annotation's ID; nothing when it fails.
    std::optional<unsigned int> add(const ArchiveID& archiveID, AnnotationAction::EventEnum event,
                                    unsigned long long offset, const Annotation& annotation,
                                    const std::string& payloadText = "");
    /// Null when there is no such archive. Its annotations may not be loaded yet.
    std::shared_ptr<ArchiveAnnotations> getArchive(const ArchiveID& archiveID);
    std::shared_ptr<ArchiveAnnotations> getArchive(const ArchiveInformation& archive);

    ArchiveHost* _server = nullptr;
    AnnotationActionArchive* const _actionArchive;
    std::mutex _mutex;  ///< Held only to look at the three that follow.
    std::map<ArchiveID, std::shared_ptr<ArchiveAnnotations>> _archives;
    unsigned int _forgotten = 0;  ///< Counts the archives that are gone.
    std::unique_ptr<Worker> _background;
    /// Owns nothing: by it, the server knows whether this object is still there.
    const std::shared_ptr<AnnotationManager> _handle{this, [](AnnotationManager*) {}};
};

}  // namespace quarnel::strell
