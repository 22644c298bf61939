#include "core/src/strell/database/annotations/ArchiveAnnotations.h"

#include <algorithm>
#include <iterator>
#include <list>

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
    _isLoaded = _table.initialize(_archiveID, _nextAnnotationID, actions, _payloadStore());
    _log = AnnotationLog();
    for (AnnotationAction* loaded : actions) {
        AnnotationAction::Owner action(loaded);
        if (action && action->getAnnotation()) _log.add(std::move(action));
    }
    return _isLoaded;
}

void ArchiveAnnotations::retire() {
    _isRetired = true;
    _cuts.clear();
}

bool ArchiveAnnotations::makeReady(const Cancellation& isCancelled) {
    if (_isRetired || (!_isLoaded && !load())) return false;
    while (const auto cut = _cuts.next()) {
        if (!hasFollowed(*cut)) {
            _cuts.noteLastOffset(_log.lastOffset().value_or(0));
            // A failure may concern the payloads alone.
            if (!cutFront(cut->length, isCancelled) && !(_isLoaded && hasFollowed(*_cuts.next()))) {
                unload();
                return false;
            }
        }
        _cuts.finish();
    }
    return true;
}

bool ArchiveAnnotations::hasFollowed(const PendingCuts::Cut& cut) const {
    return cut.lastOffset && hasMovedFrom(*cut.lastOffset);
}

bool ArchiveAnnotations::hasMovedFrom(Offset lastOffset) const {
    return lastOffset == 0 || _log.between(lastOffset, lastOffset).empty();
}

bool ArchiveAnnotations::isAllowed(AnnotationAction::EventEnum event, Offset offset,
                                   unsigned int id) const {
    if (event == AnnotationAction::CREATE) return true;
    const auto lifetime = _log.lifetimeOf(id);
    if (!lifetime || offset < _log.offsetOf(lifetime->creation)) return false;
    if (!lifetime->end) return true;
    const Offset end = _log.offsetOf(*lifetime->end);
    return event == AnnotationAction::CLEAR ? offset <= end : offset < end;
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
    std::list<AnnotationAction*> actions;
    for (const auto& key : keys) actions.push_back(_log.take(key).release());
    const bool allRemoved = _table.removeAll(_archiveID, actions, _payloadStore());
    AnnotationAction::deallocate(actions);
    return allRemoved;
}

bool ArchiveAnnotations::restartAt(Offset cut, unsigned int id, Rewrite& rewrite) {
    auto keys = _log.historyOf(id);
    if (auto state = _log.stateOf(id, cut); state && state->getOffset() < cut) {
        const AnnotationLog::Key creation = _log.lifetimeOf(id)->creation;
        const Offset previousOffset = state->getOffset();
        state->setEventID(AnnotationAction::CREATE);
        state->setOffset(cut);

        const bool isModified = std::ranges::any_of(keys, [&](const auto& key) {
            return _log.offsetOf(key) <= cut &&
                   _log.at(key).getEventID() == AnnotationAction::MODIFY;
        });
        if (!isModified && state->getNumber() != 0) {
            rewrite.restarted.push_back(state.get());
        } else if (!_table.update(_archiveID, state.get(), previousOffset, _payloadStore())) {
            return false;
        }
        _log.take(creation);
        _log.add(std::move(state));
        std::erase(keys, creation);
    }
    std::ranges::copy_if(keys, std::back_inserter(rewrite.past),
                         [&](const auto& key) { return _log.offsetOf(key) < cut; });
    return true;
}

bool ArchiveAnnotations::cutFront(Offset length, const Cancellation& isCancelled) {
    const Offset lastOffset = _log.lastOffset().value_or(0);
    const auto shiftTable = [&] { return _table.adjust(_archiveID, length, _payloadStore()); };
    const bool isDone = _table.transact([&] {
        Rewrite rewrite;
        const auto restart = [&](unsigned int id) {
            return !isCancelled() && restartAt(length, id, rewrite);
        };
        return std::ranges::all_of(_log.changedWithin(length), restart) &&
               _table.updateAll(_archiveID, rewrite.restarted) && remove(rewrite.past) &&
               shiftTable();
    });
    if (isDone) {
        _log.shift(length);
        return true;
    }
    if (isCancelled()) {
        unload();
        return false;
    }
    failToCut("Failed to update AnnotationAction");
    // The connection may have been lost when all was done.
    if (!load() || hasMovedFrom(lastOffset)) return _isLoaded;
    // Annotations keep their history in the lost part, all of which then lies at offset 0.
    const bool isShifted = shiftTable() || failToCut("Failed to adjust AnnotationAction offsets.");
    return load() && isShifted;
}

}  // namespace quarnel::strell
