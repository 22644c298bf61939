/*
 * Finds the ArchiveAnnotations object for an archive, created on first use and kept in _archives
 * until forget() takes it out, and runs adding, replaying and removing on it. Readers go through
 * view(), changes through withArchive(), which holds that archive's mutex meanwhile. _mutex guards
 * the map, the _forgotten counter and the background worker, and is let go before an archive's own
 * mutex is taken. When a first slice goes, cutArchive() records the cut and followCuts() leaves
 * the table's part to the worker, until rest() stops it.
 */
#include "quarnel/strell/database/AnnotationManager.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "core/src/strell/database/annotations/AnnotationRequest.h"
#include "core/src/strell/database/annotations/ArchiveAnnotations.h"
#include "core/src/strell/database/annotations/Replay.h"
#include "core/src/strell/protocol/Log.h"
#include "core/src/strell/protocol/Worker.h"
#include "quarnel/base/BufferSerializer.h"
#include "quarnel/strell/database/ArchiveManager.h"

namespace quarnel::strell {

namespace {

/// While the database refuses to follow the loss of a slice.
constexpr std::chrono::seconds kRetryInterval{1};

constexpr ClassLog kLog{"AnnotationManager"};

// A wanted number of 0 matches whatever number the logged action has. With a wanted number of 7,
// an action logged as 8 at the same offset does not match.
bool isSame(const AnnotationAction& logged, const AnnotationAction& wanted) {
    return logged.getEventID() == wanted.getEventID() && logged.getOffset() == wanted.getOffset() &&
           (wanted.getNumber() == 0 || logged.getNumber() == wanted.getNumber());
}

/// Works only on what it is given.
class Background : public Worker {
public:
    // The thread has to end while step() and finish() still resolve to this class; in the base
    // destructor the overrides would already be gone.
    ~Background() override { stop(); }

private:
    Rest step() override { return kIdle; }
    void finish() override {}
};

}  // namespace

AnnotationManager::AnnotationManager(AnnotationActionArchive* actionArchive)
    : _actionArchive(actionArchive) {}

// A worker exists only if followCuts() made it, which takes an action archive, so the pointer
// needs no null check here. The action archive must outlive this object, and its resting flag,
// raised by rest(), is lowered again.
AnnotationManager::~AnnotationManager() {
    if (!_background) return;
    rest();
    _actionArchive->setResting(false);
}

void AnnotationManager::setServer(ArchiveHost* server) {
    _server = server;
    if (_actionArchive) _actionArchive->setResting(false);
}

AnnotationPayloadArchive* AnnotationManager::getAnnotationPayloadArchive(
    const std::string& serviceID) const {
    ArchiveHost::ServiceStorage storage;
    return _server && _server->getServiceStorage(storage, serviceID) ? storage.payloadArchive
                                                                     : nullptr;
}

bool AnnotationManager::isReady(const char* method) const {
    if (!_server) return kLog.fail(method, "Server is NULL");
    return _actionArchive || kLog.fail(method, "AnnotationActionArchive is NULL");
}

// The lookup runs without _mutex, so that a slow one does not hold up the users of other archives.
// Null if the archive is not cached and cannot be looked up.
std::shared_ptr<ArchiveAnnotations> AnnotationManager::getArchive(const ArchiveID& archiveID) {
    ArchiveManager* archives = _server && _actionArchive ? _server->getArchiveManager() : nullptr;
    std::unique_lock lock(_mutex);
    for (;;) {
        const auto found = _archives.find(archiveID);
        if (found != _archives.end()) return found->second;
        // If _forgotten is 4 here and forget() runs during the lookup, it is 5 afterwards and the
        // loop starts over, instead of caching an archive that was just dropped.
        const unsigned int forgotten = _forgotten;
        lock.unlock();
        ArchiveInformation information;
        if (!archives || !archives->getArchive(archiveID, information)) return nullptr;
        lock.lock();
        // Otherwise the archive may be gone by now.
        if (_forgotten == forgotten) return getArchive(information);
    }
}

// The caller holds _mutex. An entry that another thread made in the meantime is returned as it is,
// so that both share one object and its locks.
std::shared_ptr<ArchiveAnnotations> AnnotationManager::getArchive(
    const ArchiveInformation& archive) {
    auto& annotations = _archives[archive.getID()];
    if (!annotations) {
        annotations = std::make_shared<ArchiveAnnotations>(
            archive, *_actionArchive, [this, serviceID = archive.getServiceID()] {
                return getAnnotationPayloadArchive(serviceID);
            });
    }
    return annotations;
}

// `look` runs while ArchiveAnnotations::view() holds the log's lock, so it must not call back into
// the same archive.
template <class Look>
bool AnnotationManager::view(const ArchiveID& archiveID, Look look) {
    const auto archive = getArchive(archiveID);
    if (!archive) return false;
    followCuts(archive);
    return archive->view(look);
}

// `work` runs with the archive's mutex held and its annotations loaded. False can mean an unknown
// or retired archive, a failed load or a refusal by `work` itself.
template <class Work>
bool AnnotationManager::withArchive(const ArchiveID& archiveID, Work work) {
    const auto archive = getArchive(archiveID);
    if (!archive) return false;
    followCuts(archive);
    const std::lock_guard lock(archive->mutex());
    return archive->makeReady() && work(*archive);
}

void AnnotationManager::forget(const ArchiveID& archiveID) {
    std::unique_lock lock(_mutex);
    const auto forgotten = _archives.extract(archiveID);
    ++_forgotten;
    // The archive's mutex may be held through a long table operation, so _mutex is released before
    // waiting for it. Threads that still share the object then find it retired.
    lock.unlock();
    if (forgotten.empty()) return;
    const std::lock_guard archiveLock(forgotten.mapped()->mutex());
    forgotten.mapped()->retire();
}

bool AnnotationManager::refreshAnnotationActions(const ArchiveID& archiveID) {
    if (!isReady("refreshAnnotationActions")) return false;
    const auto archive = getArchive(archiveID);
    if (!archive) return false;
    const std::lock_guard lock(archive->mutex());
    archive->doubt();
    return archive->makeReady();
}

// Adding

std::optional<unsigned int> AnnotationManager::add(const ArchiveID& archiveID,
                                                   AnnotationAction::EventEnum event,
                                                   unsigned long long offset,
                                                   const Annotation& annotation,
                                                   const std::string& payloadText) {
    const auto archive = getArchive(archiveID);
    if (!archive) return std::nullopt;
    // Slices may go while this waits for the archive's annotations.
    const auto start = archive->cuts().start();
    // The offset becomes a position that later cuts do not change, so a slice lost during the wait
    // can still be subtracted. With start 1000 and offset 200 the position is 1200. The minimum
    // caps the sum at kEnd for a very large offset.
    const auto position = start + std::min(offset, AnnotationLog::kEnd - start);
    std::optional<unsigned int> id;
    withArchive(archiveID, [&](ArchiveAnnotations& ready) {
        id = ready.add(event, position, annotation, payloadText);
        return true;
    });
    return id;
}

bool AnnotationManager::create(Annotation& annotation, const ArchiveID& archiveID,
                               unsigned long long offset, const std::string& payloadText) {
    const auto id = add(archiveID, AnnotationAction::CREATE, offset, annotation, payloadText);
    if (id) annotation.setID(*id);
    return id.has_value();
}

bool AnnotationManager::move(const ArchiveID& archiveID, unsigned long long offset,
                             unsigned int annotationID, const Point<int>& position) {
    const Annotation moved(annotationID, 0, nullptr, "", position, 0);
    return add(archiveID, AnnotationAction::MOVE, offset, moved).has_value();
}

bool AnnotationManager::modify(const ArchiveID& archiveID, unsigned long long offset,
                               const Annotation& annotation, const std::string& payloadText) {
    return add(archiveID, AnnotationAction::MODIFY, offset, annotation, payloadText).has_value();
}

bool AnnotationManager::clear(const Annotation& annotation, const ArchiveID& archiveID,
                              unsigned long long offset) {
    const Annotation cleared(annotation.getID(), 0, nullptr, annotation.getAuthor(), {}, 0);
    return add(archiveID, AnnotationAction::CLEAR, offset, cleared).has_value();
}

bool AnnotationManager::handleCommand(Command& command) {
    constexpr char kMethod[] = "handleCommand";
    if (!_server) return kLog.fail(kMethod, "Server is NULL");
    if (command.getID() != Command::ANNOTATION) {
        return kLog.fail(kMethod, "Non-annotation command arrived at AnnotationManager");
    }
    // Checked before anything is added, so that no annotation is stored when there is no reply to
    // carry its ID back.
    if (!command.getReply()) return kLog.fail(kMethod, "Reply is NULL.");
    if (!command.getReply()->getPayload()) return kLog.fail(kMethod, "Reply payload is NULL.");
    if (!command.getPayload()) return kLog.fail(kMethod, "Command payload is NULL.");

    AnnotationRequest request;
    if (!request.read(*command.getPayload(), *_server)) return false;
    const auto id = add(request.archiveID, request.event, request.offset, request.annotation,
                        request.payloadText);
    return id && BufferSerializer(command.getReply()->getPayload()).serialize(*id);
}

// Replaying

void AnnotationManager::query(const ArchiveID& archiveID, unsigned long long offset,
                              MediaSource::DirectionEnum direction, Actions& actions,
                              bool withStatus, Actions& statuses) {
    // Lists that already hold something are left as they are; this overload has no result to tell
    // the caller.
    if (!actions.empty() || !statuses.empty()) return;
    Cursor fresh;
    advance(fresh, archiveID, offset, direction, actions, withStatus ? &statuses : nullptr);
}

void AnnotationManager::advance(Cursor& cursor, const ArchiveID& archiveID,
                                unsigned long long offset, MediaSource::DirectionEnum direction,
                                Actions& actions, Actions* statuses) {
    if (!isReady("query")) return;
    view(archiveID, [&](const AnnotationLog& log) {
        const bool isForward = direction == MediaSource::FORWARD;

        // An annotation's answer changes only when it is edited or one of its actions is crossed.
        auto ids = direction == cursor.direction ? log.changedSince(cursor.revision) : std::nullopt;
        // std::minmax orders the two offsets, since a jump may go against the replay direction:
        // from 400 to 250 it looks at 250 to 400. An annotation with several actions there enters
        // ids once for each.
        if (ids) {
            const auto [first, last] = std::minmax(cursor.offset, offset);
            for (const auto& key : log.between(first, last)) ids->push_back(log.idAt(key));
        } else {
            // With a new direction, or when changedSince() has no answer, start from scratch:
            // forward takes what had begun by the offset, backward what was unfinished there.
            ids = isForward ? log.begunBy(offset) : log.unfinishedAt(offset);
        }
        cursor = {offset, direction, log.revision()};

        (isForward ? replay::forward : replay::backward)(log, *ids, offset, actions);
        if (statuses) replay::states(log, offset, false, *statuses);
        return true;
    });
}

bool AnnotationManager::query(const ArchiveID& archiveID, unsigned long long from,
                              unsigned long long to, Actions& actions, bool reverse) {
    if (to < from || !actions.empty() || !isReady("query")) return false;
    return view(archiveID, [&](const AnnotationLog& log) {
        // The end is exclusive: a query from 100 to 200 passes on 100 and 199. Equal bounds
        // succeed with no actions, and the test also keeps `to - 1` from wrapping at 0.
        if (from < to) replay::range(log, from, to - 1, reverse, actions);
        return true;
    });
}

bool AnnotationManager::getStatus(const ArchiveID& archiveID, unsigned long long offset,
                                  Actions& statuses, bool clearedOnly) {
    if (!statuses.empty() || !isReady("getStatus")) return false;
    return view(archiveID, [&](const AnnotationLog& log) {
        replay::states(log, offset, clearedOnly, statuses);
        return true;
    });
}

bool AnnotationManager::getAnnotationActions(const ArchiveID& archiveID, Actions& actions) {
    if (!actions.empty() || !isReady("getAnnotationActions")) return false;
    return view(archiveID, [&](const AnnotationLog& log) {
        replay::range(log, 0, AnnotationLog::kEnd, false, actions);
        return true;
    });
}

// Removing

bool AnnotationManager::removeAnnotationActions(const ArchiveID& archiveID) {
    if (!isReady("removeAnnotationActions")) return false;
    return withArchive(archiveID, [](ArchiveAnnotations& archive) {
        return archive.remove(
            [](const AnnotationLog& log) { return log.between(0, AnnotationLog::kEnd); });
    });
}

bool AnnotationManager::removeAnnotation(const ArchiveID& archiveID, unsigned int annotationID) {
    if (!isReady("removeAnnotation")) return false;
    return withArchive(archiveID, [&](ArchiveAnnotations& archive) {
        return archive.remove(
            [&](const AnnotationLog& log) { return log.historyOf(annotationID); });
    });
}

bool AnnotationManager::removeAnnotationAction(const ArchiveID& archiveID,
                                               const AnnotationAction& action) {
    constexpr char kMethod[] = "removeAnnotationAction";
    if (!isReady(kMethod)) return false;
    if (!action.getAnnotation()) return kLog.fail(kMethod, "Annotation is NULL");
    const unsigned int id = action.getAnnotation()->getID();
    // Moves and edits mean nothing without their creation, so removing a CREATE takes the
    // annotation's whole history; the given offset and number are not compared.
    if (action.getEventID() == AnnotationAction::CREATE) return removeAnnotation(archiveID, id);

    return withArchive(archiveID, [&](ArchiveAnnotations& archive) {
        bool isFound = false;
        const auto choose = [&](const AnnotationLog& log) {
            auto keys = log.historyOf(id);
            std::erase_if(keys, [&](const auto& key) { return !isSame(log.at(key), action); });
            isFound = !keys.empty();
            // Of several matching actions only the first goes. The choice is made inside remove(),
            // after the table has caught up with the log, so isFound is set there and read
            // afterwards.
            keys.resize(isFound ? 1 : 0);
            return keys;
        };
        const bool isRemoved = archive.remove(choose);
        return isFound ? isRemoved : kLog.fail(kMethod, "AnnotationAction not found.");
    });
}

bool AnnotationManager::handleArchiveSliceRemoval(const ArchiveID& archiveID,
                                                  unsigned long long length) {
    if (!isReady("handleSliceRemoval")) return false;
    if (length == 0 || !getArchive(archiveID)) return true;
    return withArchive(archiveID, [&](ArchiveAnnotations& archive) {
        // Unlike cutArchive(), this does the table's part before it returns.
        archive.cuts().add(length);
        return archive.catchUp();
    });
}

bool AnnotationManager::cutArchive(
    const ArchiveInformation& archive,
    const std::function<bool(unsigned long long&)>& removeFirstSlice) {
    if (!isReady("handleSliceRemoval")) {
        // Without a server or an action archive the slice still has to go, but nothing needs its
        // length.
        unsigned long long length = 0;
        return removeFirstSlice(length);
    }
    std::unique_lock lock(_mutex);
    const auto annotations = getArchive(archive);
    lock.unlock();
    // If the removal fails, no task is posted. After a success the result is true even though the
    // table may lag behind, which followInLog() hides from readers.
    if (!annotations->cuts().add(removeFirstSlice)) return false;
    followCuts(annotations);
    return true;
}

void AnnotationManager::followCuts(const std::shared_ptr<ArchiveAnnotations>& archive) {
    if (!archive->cuts().get(0)) return;
    const std::lock_guard lock(_mutex);
    // The weak pointer expires once the posted task starts, so an archive has at most one task
    // that has yet to start.
    if (_actionArchive->isResting() || !archive->waitingTask.expired()) return;
    if (!_background) {
        _background = std::make_unique<Background>();
        _background->start();
    }
    auto waiting = std::make_shared<int>();
    archive->waitingTask = waiting;
    _background->post([this, archive, waiting]() mutable {
        // Let go before the work, so that a cut that arrives during it can post another task.
        waiting.reset();
        if (!archive->catchUpInSteps()) {
            kLog.fail("handleArchiveSliceRemoval",
                      "A slice was removed, but the archive's annotations could not follow yet.");
            // The pause is on the worker's thread, so that a failing database is not asked without
            // a break. The task does not post itself again; the next view() or withArchive() does
            // so through followCuts().
            if (!_actionArchive->isResting()) std::this_thread::sleep_for(kRetryInterval);
        }
    });
}

void AnnotationManager::rest() {
    std::unique_lock lock(_mutex);
    // The flag comes first: reduce() checks it before each step, so a running task ends early, and
    // followCuts() posts no new one.
    if (_actionArchive) _actionArchive->setResting(true);
    const auto background = std::move(_background);
    // The worker is destroyed when the function returns, which stops its thread. With _mutex still
    // held, callers of getArchive() would have to wait for that too.
    lock.unlock();
}

}  // namespace quarnel::strell
