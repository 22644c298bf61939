#include "quarnel/strell/database/AnnotationManager.h"

#include <algorithm>

#include "core/src/strell/database/annotations/AnnotationRequest.h"
#include "core/src/strell/database/annotations/ArchiveAnnotations.h"
#include "core/src/strell/database/annotations/Replay.h"
#include "core/src/strell/database/archives/CutNote.h"
#include "quarnel/base/BufferSerializer.h"
#include "quarnel/base/Logger.h"
#include "quarnel/strell/database/ArchiveManager.h"

namespace quarnel::strell {

namespace {

/// Always false.
bool fail(const char* method, const char* message) {
    Logger::log("AnnotationManager", method, message);
    return false;
}

bool isSame(const AnnotationAction& logged, const AnnotationAction& wanted) {
    return logged.getEventID() == wanted.getEventID() && logged.getOffset() == wanted.getOffset() &&
           (wanted.getNumber() == 0 || logged.getNumber() == wanted.getNumber());
}

/// Moves the annotations of an archive whose server was killed while it dropped a slice.
void finishAbandonedCut(ArchiveAnnotations& annotations, const std::string& filename) {
    const CutNote note(filename);
    if (!note.getAbandonedCut()) return;
    const auto [length, lastOffset] = *note.getAbandonedCut();
    // Actions that all lay in the slice end up at 0, however often they are moved.
    const bool isDue =
        lastOffset < length || !annotations.log().between(lastOffset, lastOffset).empty();
    if (isDue && length > 0) annotations.cutFront(length);
}

}  // namespace

void ArchiveHost::adopt(AnnotationManager& manager) {
    manager.setServer(this);
}

AnnotationManager::AnnotationManager(AnnotationActionArchive* actionArchive)
    : _actionArchive(actionArchive) {}

AnnotationManager::~AnnotationManager() = default;

void AnnotationManager::setServer(ArchiveHost* server) {
    _server = server;
}

AnnotationPayloadArchive* AnnotationManager::getAnnotationPayloadArchive(
    const std::string& serviceID) const {
    ArchiveHost::ServiceStorage storage;
    return _server && _server->getServiceStorage(storage, serviceID) ? storage.payloadArchive
                                                                     : nullptr;
}

bool AnnotationManager::isReady(const char* method) const {
    if (!_server) return fail(method, "Server is NULL");
    return _actionArchive || fail(method, "AnnotationActionArchive is NULL");
}

ArchiveAnnotations* AnnotationManager::getArchive(const ArchiveID& archiveID) {
    if (const auto found = _archives.find(archiveID); found != _archives.end()) {
        return found->second.get();
    }

    ArchiveManager* archives = _server && _actionArchive ? _server->getArchiveManager() : nullptr;
    ArchiveInformation information;
    if (!archives || !archives->getArchive(archiveID, information)) return nullptr;
    auto annotations = std::make_unique<ArchiveAnnotations>(
        archiveID, *_actionArchive, [this, serviceID = information.getServiceID()] {
            return getAnnotationPayloadArchive(serviceID);
        });
    if (!annotations->load()) return nullptr;
    finishAbandonedCut(*annotations, information.getFilename());
    return (_archives[archiveID] = std::move(annotations)).get();
}

template <class Work>
bool AnnotationManager::withArchive(const ArchiveID& archiveID, Work work) {
    const std::lock_guard lock(_mutex);
    ArchiveAnnotations* archive = getArchive(archiveID);
    return archive && work(*archive);
}

void AnnotationManager::forget(const ArchiveID& archiveID) {
    const std::lock_guard lock(_mutex);
    _archives.erase(archiveID);
}

bool AnnotationManager::refreshAnnotationActions(const ArchiveID& archiveID) {
    if (!isReady("refreshAnnotationActions")) return false;
    const std::lock_guard lock(_mutex);
    _archives.erase(archiveID);
    return getArchive(archiveID) != nullptr;
}

// Adding

bool AnnotationManager::create(Annotation& annotation, const ArchiveID& archiveID,
                               unsigned long long offset, const std::string& payloadText) {
    return withArchive(archiveID, [&](ArchiveAnnotations& archive) {
        Annotation numbered = annotation;
        numbered.setID(archive.takeNextAnnotationID());
        if (!archive.add(AnnotationAction::CREATE, offset, numbered, payloadText)) return false;
        annotation.setID(numbered.getID());
        return true;
    });
}

bool AnnotationManager::move(const ArchiveID& archiveID, unsigned long long offset,
                             unsigned int annotationID, const Point<int>& position) {
    return withArchive(archiveID, [&](ArchiveAnnotations& archive) {
        return archive.add(AnnotationAction::MOVE, offset,
                           Annotation(annotationID, 0, nullptr, "", position, 0));
    });
}

bool AnnotationManager::modify(const ArchiveID& archiveID, unsigned long long offset,
                               const Annotation& annotation, const std::string& payloadText) {
    return withArchive(archiveID, [&](ArchiveAnnotations& archive) {
        return archive.add(AnnotationAction::MODIFY, offset, annotation, payloadText);
    });
}

bool AnnotationManager::clear(const Annotation& annotation, const ArchiveID& archiveID,
                              unsigned long long offset) {
    return withArchive(archiveID, [&](ArchiveAnnotations& archive) {
        return archive.add(
            AnnotationAction::CLEAR, offset,
            Annotation(annotation.getID(), 0, nullptr, annotation.getAuthor(), {}, 0));
    });
}

bool AnnotationManager::handleCommand(Command& command) {
    constexpr char kMethod[] = "handleCommand";
    if (!_server) return fail(kMethod, "Server is NULL");
    if (command.getID() != Command::ANNOTATION) {
        return fail(kMethod, "Non-annotation command arrived at AnnotationManager");
    }
    if (!command.getReply()) return fail(kMethod, "Reply is NULL.");
    if (!command.getReply()->getPayload()) return fail(kMethod, "Reply payload is NULL.");
    if (!command.getPayload()) return fail(kMethod, "Command payload is NULL.");

    AnnotationRequest request;
    if (!request.read(*command.getPayload(), *_server)) return false;
    const bool isDone =
        request.event == AnnotationAction::CREATE
            ? create(request.annotation, request.archiveID, request.offset, request.payloadText)
            : withArchive(request.archiveID, [&](ArchiveAnnotations& archive) {
                  return archive.add(request.event, request.offset, request.annotation);
              });
    return isDone &&
           BufferSerializer(command.getReply()->getPayload()).serialize(request.annotation.getID());
}

// Replaying

void AnnotationManager::query(const ArchiveID& archiveID, unsigned long long offset,
                              MediaSource::DirectionEnum direction, Actions& actions,
                              bool withStatus, Actions& statuses) {
    if (!actions.empty() || !statuses.empty()) return;
    Cursor fresh;
    advance(fresh, archiveID, offset, direction, actions, withStatus ? &statuses : nullptr);
}

void AnnotationManager::advance(Cursor& cursor, const ArchiveID& archiveID,
                                unsigned long long offset, MediaSource::DirectionEnum direction,
                                Actions& actions, Actions* statuses) {
    if (!isReady("query")) return;
    withArchive(archiveID, [&](const ArchiveAnnotations& archive) {
        const AnnotationLog& log = archive.log();
        const bool isForward = direction == MediaSource::FORWARD;

        // An annotation's answer changes only when it is edited or one of its actions is crossed.
        auto ids = direction == cursor.direction ? log.changedSince(cursor.revision) : std::nullopt;
        if (ids) {
            const auto [first, last] = std::minmax(cursor.offset, offset);
            for (const auto& key : log.between(first, last)) ids->push_back(log.idAt(key));
        } else {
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
    return withArchive(archiveID, [&](const ArchiveAnnotations& archive) {
        if (from < to) replay::range(archive.log(), from, to - 1, reverse, actions);
        return true;
    });
}

bool AnnotationManager::getStatus(const ArchiveID& archiveID, unsigned long long offset,
                                  Actions& statuses, bool clearedOnly) {
    if (!statuses.empty() || !isReady("getStatus")) return false;
    return withArchive(archiveID, [&](const ArchiveAnnotations& archive) {
        replay::states(archive.log(), offset, clearedOnly, statuses);
        return true;
    });
}

bool AnnotationManager::getAnnotationActions(const ArchiveID& archiveID, Actions& actions) {
    if (!actions.empty() || !isReady("getAnnotationActions")) return false;
    return withArchive(archiveID, [&](const ArchiveAnnotations& archive) {
        replay::range(archive.log(), 0, AnnotationLog::kEnd, false, actions);
        return true;
    });
}

// Removing

bool AnnotationManager::removeAnnotationActions(const ArchiveID& archiveID) {
    if (!isReady("removeAnnotationActions")) return false;
    return withArchive(archiveID, [](ArchiveAnnotations& archive) {
        return archive.remove(archive.log().between(0, AnnotationLog::kEnd));
    });
}

bool AnnotationManager::removeAnnotation(const ArchiveID& archiveID, unsigned int annotationID) {
    if (!isReady("removeAnnotation")) return false;
    return withArchive(archiveID, [&](ArchiveAnnotations& archive) {
        return archive.remove(archive.log().historyOf(annotationID));
    });
}

bool AnnotationManager::removeAnnotationAction(const ArchiveID& archiveID,
                                               const AnnotationAction& action) {
    constexpr char kMethod[] = "removeAnnotationAction";
    if (!isReady(kMethod)) return false;
    if (!action.getAnnotation()) return fail(kMethod, "Annotation is NULL");
    const unsigned int id = action.getAnnotation()->getID();
    if (action.getEventID() == AnnotationAction::CREATE) return removeAnnotation(archiveID, id);

    return withArchive(archiveID, [&](ArchiveAnnotations& archive) {
        for (const auto& key : archive.log().historyOf(id)) {
            if (isSame(archive.log().at(key), action)) return archive.remove({key});
        }
        return fail(kMethod, "AnnotationAction not found.");
    });
}

bool AnnotationManager::handleArchiveSliceRemoval(const ArchiveID& archiveID,
                                                  unsigned long long length) {
    if (!isReady("handleSliceRemoval")) return false;
    if (length == 0) return true;
    const std::lock_guard lock(_mutex);
    if (ArchiveAnnotations* archive = getArchive(archiveID)) return archive->cutFront(length);

    // An unknown archive has nothing to move; one that failed to load keeps offsets that are wrong.
    ArchiveManager* archives = _server->getArchiveManager();
    ArchiveInformation information;
    return !archives || !archives->getArchive(archiveID, information);
}

}  // namespace quarnel::strell
