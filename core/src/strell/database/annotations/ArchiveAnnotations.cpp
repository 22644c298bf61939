#include "core/src/strell/database/annotations/ArchiveAnnotations.h"

#include <list>
#include <set>

#include "quarnel/base/Logger.h"

namespace quarnel::strell {

namespace {

/// Always false.
bool failToCut(const char* message) {
    Logger::log("AnnotationManager", "handleArchiveSliceRemoval", message);
    return false;
}

}  // namespace

bool ArchiveAnnotations::load() {
    std::list<AnnotationAction*> actions;
    const bool isLoaded =
        _table.initialize(_archiveID, _nextAnnotationID, actions, _payloadStore());
    for (AnnotationAction* loaded : actions) {
        AnnotationAction::Owner action(loaded);
        if (action && action->getAnnotation()) _log.add(std::move(action));
    }
    return isLoaded;
}

bool ArchiveAnnotations::isAllowed(AnnotationAction::EventEnum event, Offset offset,
                                   unsigned int id) const {
    if (event == AnnotationAction::CREATE) return true;
    const auto lifetime = _log.lifetimeOf(id);
    if (!lifetime || offset < lifetime->creation.offset) return false;
    if (!lifetime->end) return true;
    return event == AnnotationAction::CLEAR ? offset <= lifetime->end->offset
                                            : offset < lifetime->end->offset;
}

bool ArchiveAnnotations::add(AnnotationAction::EventEnum event, Offset offset,
                             const Annotation& annotation, const std::string& payloadText) {
    if (!isAllowed(event, offset, annotation.getID())) return false;
    auto action = AnnotationAction::make(event, offset, annotation);
    if (!action) return false;

    // Without a buffer there would be no payload row, and the action would not load again.
    Annotation& stored = *action->getAnnotation();
    const bool hasContent = event == AnnotationAction::CREATE || event == AnnotationAction::MODIFY;
    if (hasContent && !stored.getPayload()) stored.setPayload(new Buffer);

    if (!_table.insert(_archiveID, action.get(), _payloadStore(), payloadText)) return false;
    _log.add(std::move(action));
    return true;
}

bool ArchiveAnnotations::remove(const AnnotationLog::Keys& keys) {
    bool allRemoved = true;
    for (const auto& key : keys) {
        allRemoved &= _table.remove(_archiveID, _log.take(key).get(), _payloadStore());
    }
    return allRemoved;
}

bool ArchiveAnnotations::restartAt(Offset cut, unsigned int id) {
    if (auto state = _log.stateOf(id, cut); state && state->getOffset() < cut) {
        const AnnotationLog::Key creation = _log.lifetimeOf(id)->creation;
        state->setEventID(AnnotationAction::CREATE);
        state->setOffset(cut);
        // After a failure the annotation keeps its history, all of which then lies at offset 0.
        if (!_table.update(_archiveID, state.get(), creation.offset, _payloadStore())) {
            return failToCut("Failed to update AnnotationAction");
        }
        _log.take(creation);
        _log.add(std::move(state));
    }

    auto keys = _log.historyOf(id);
    std::erase_if(keys, [cut](const auto& key) { return key.offset >= cut; });
    return remove(keys);
}

bool ArchiveAnnotations::cutFront(Offset length) {
    std::set<unsigned int> affected;
    for (const auto& key : _log.between(0, length - 1)) affected.insert(_log.idAt(key));

    bool succeeded = true;
    for (const unsigned int id : affected) succeeded &= restartAt(length, id);
    if (!_log.between(0, length - 1).empty()) failToCut("Invalid offset.");

    _log.shift(length);
    if (_table.adjust(_archiveID, length, _payloadStore())) return succeeded;
    return failToCut("Failed to adjust AnnotationAction offsets.");
}

}  // namespace quarnel::strell
