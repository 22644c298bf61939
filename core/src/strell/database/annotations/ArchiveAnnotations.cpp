/*
 * Holds one archive's annotations as a log in memory and keeps the database table in step with it.
 * Readers use the log under _logMutex; loading and table writes happen under _mutex, which comes
 * first when both are needed. After a cut at the archive's start, the log follows at its next use
 * and notes in _arrears what the table still has to do, which reduce() works off in portions. A
 * failure there puts the log in doubt, and makeReady() then loads it anew.
 */
#include "core/src/strell/database/annotations/ArchiveAnnotations.h"

#include <algorithm>
#include <chrono>
#include <iterator>
#include <thread>

#include "core/src/strell/protocol/Log.h"

namespace quarnel::strell {

namespace {

/// Those who annotate the archive wait for as many.
constexpr std::ptrdiff_t kRestartsAtOnce = 100;
constexpr ClassLog kLog{"AnnotationManager"};
/// By event.
constexpr const char* kMethods[] = {"create", "move", "modify", "clear"};

}  // namespace

// Loading

bool ArchiveAnnotations::load() {
    std::list<AnnotationAction*> actions;
    AnnotationPayloadArchive* const payloadStore = _payloadStore();
    if (!_table.initialize(_archiveID, _nextAnnotationID, actions, payloadStore)) return false;
    AnnotationLog log;
    for (AnnotationAction* loaded : actions) {
        AnnotationAction::Owner action(loaded);
        if (action && action->getAnnotation()) log.add(std::move(action));
    }
    const auto isCutDone = hasTableFollowed();
    if (!isCutDone) return false;

    const std::lock_guard lock(_logMutex);
    // The table may have moved although an earlier attempt was reported as failed. The cut is
    // finished then, or the freshly loaded offsets would be shifted by it a second time.
    if (*isCutDone) _cuts.finish();
    _isLoaded = true;
    _movesPayloads = payloadStore && !payloadStore->findsByNumber();
    _isInDoubt = false;
    _log = std::move(log);
    // The new log mirrors the table, so it has to follow the cuts still pending once more.
    _arrears.clear();
    return true;
}

bool ArchiveAnnotations::makeReady() {
    if (_isRetired) return false;
    return (_isLoaded && !_isInDoubt) || load();
}

void ArchiveAnnotations::retire() {
    const std::lock_guard lock(_logMutex);
    _isRetired = true;
    _cuts.clear();
    _arrears.clear();
}

bool ArchiveAnnotations::view(const std::function<bool(const AnnotationLog&)>& look) {
    std::unique_lock logLock(_logMutex);
    if (!_isLoaded) {
        // _mutex comes first in the lock order, so the log's lock is released before it is taken.
        // Once the log is loaded, readers skip _mutex and do not wait for table writes.
        logLock.unlock();
        const std::lock_guard lock(_mutex);
        if (!makeReady()) return false;
        logLock.lock();
    }
    if (_isRetired) return false;
    followInLog();
    return look(_log);
}

// Changing

bool ArchiveAnnotations::isAllowed(AnnotationAction::EventEnum event, Offset offset,
                                   unsigned int id) const {
    if (event == AnnotationAction::CREATE) return true;
    const auto lifetime = _log.lifetimeOf(id);
    if (!lifetime || offset < _log.offsetOf(lifetime->creation)) return false;
    if (!lifetime->end) return true;
    const Offset end = _log.offsetOf(*lifetime->end);
    // In a lifetime from 100 to 500, a MODIFY at 500 is refused, while a CLEAR at 500 is still
    // accepted.
    return event == AnnotationAction::CLEAR ? offset <= end : offset < end;
}

std::optional<unsigned int> ArchiveAnnotations::add(AnnotationAction::EventEnum event,
                                                    Offset position, const Annotation& annotation,
                                                    const std::string& payloadText) {
    const auto offsetAfter = [&](std::size_t cuts) {
        // A position before the start becomes 0 instead of wrapping. With position 1200, and a
        // start of 0 before and 300 after one pending cut, the table's offset is 1200 and the
        // log's is 900.
        return position - std::min(position, _cuts.startAfter(cuts));
    };
    std::unique_lock logLock(_logMutex);
    followInLog();
    const Offset offset = offsetAfter(_arrears.size());
    const bool isRefused = !isAllowed(event, offset, annotation.getID());
    logLock.unlock();
    if (isRefused) {
        kLog.note(kMethods[event], "There is no annotation " + std::to_string(annotation.getID()) +
                                       " at offset " + std::to_string(offset) + '.');
        return std::nullopt;
    }

    // The table has yet to move this action too.
    auto action = AnnotationAction::make(event, offsetAfter(0), annotation);
    if (!action) return std::nullopt;

    // Without a buffer there would be no payload row, and the action would not load again.
    Annotation& stored = *action->getAnnotation();
    // The ID is used up even if the insert fails, so IDs may have gaps.
    if (event == AnnotationAction::CREATE) stored.setID(_nextAnnotationID++);
    const unsigned int id = stored.getID();
    const bool hasContent = event == AnnotationAction::CREATE || event == AnnotationAction::MODIFY;
    if (hasContent && !stored.getPayload()) stored.setPayload(new Buffer);

    if (!_table.insert(_archiveID, action.get(), _payloadStore(), payloadText)) return std::nullopt;
    logLock.lock();
    // The log may have followed another cut since.
    action->setOffset(offsetAfter(_arrears.size()));
    _log.add(std::move(action));
    return id;
}

bool ArchiveAnnotations::remove(const std::function<Keys(const AnnotationLog&)>& choose) {
    std::unique_lock logLock(_logMutex, std::defer_lock);
    for (;;) {
        if (!catchUp()) return false;
        logLock.lock();
        // A reader may have made the log follow another cut between catchUp() and the lock. The
        // loop goes on until there are no arrears, so that the chosen actions carry the same
        // offsets as their rows.
        if (_arrears.empty()) break;
        logLock.unlock();
    }
    std::list<AnnotationAction*> actions;
    for (const auto& key : choose(_log)) actions.push_back(_log.take(key).release());
    logLock.unlock();
    const bool allRemoved = _table.removeAll(_archiveID, actions, _payloadStore());
    AnnotationAction::deallocate(actions);
    return allRemoved;
}

// Following the loss of slices

void ArchiveAnnotations::followInLog() {
    // The number of arrears is the number of pending cuts the log has followed, and so the index
    // of the next one.
    while (const auto cut = _cuts.get(_arrears.size())) {
        Arrear& arrear = _arrears.emplace_back(Arrear{cut->length, {}});
        // A payload before the cut would fall below 0, where nothing finds it by its offset.
        for (const unsigned int id :
             _movesPayloads ? _log.begunBy(cut->length) : _log.changedBy(cut->length)) {
            arrear.restarts.push_back(restartAt(cut->length, id));
        }
        _log.shift(cut->length);
    }
}

/// Replaces what happened to an annotation before `cut` by a `CREATE` there, if it is live.
ArchiveAnnotations::Restart ArchiveAnnotations::restartAt(Offset cut, unsigned int id) {
    Restart restart;
    auto keys = _log.historyOf(id);
    if (auto state = _log.stateOf(id, cut); state && state->getOffset() < cut) {
        // The action that holds the content lives on as the new creation. With a CREATE at 100, a
        // MODIFY at 300, a MOVE at 400 and a cut at 500, the MODIFY turns into a CREATE at 500,
        // previousOffset is 300, and the other two go to `past`.
        AnnotationLog::Key content = _log.lifetimeOf(id)->creation;
        for (const auto& key : keys) {
            const bool isModify = _log.at(key).getEventID() == AnnotationAction::MODIFY;
            if (isModify && _log.offsetOf(key) <= cut) content = std::max(content, key);
        }
        state->setEventID(AnnotationAction::CREATE);
        state->setNumber(content.number);
        state->setOffset(cut);
        // A copy for the table: the log's own action is shifted soon after, while the table needs
        // the unshifted offset until moveTable() runs.
        restart.creation = state->clone();
        restart.previousOffset = _log.offsetOf(content);
        _log.take(content);
        _log.add(std::move(state));
        std::erase(keys, content);
    }
    for (const auto& key : keys) {
        if (_log.offsetOf(key) < cut) restart.past.push_back(_log.take(key));
    }
    return restart;
}

ArchiveAnnotations::Arrear* ArchiveAnnotations::nextArrear() {
    const std::lock_guard lock(_logMutex);
    followInLog();
    // The pointer outlasts the lock, since later cuts are appended behind the front and the front
    // is removed only under _mutex.
    return _arrears.empty() ? nullptr : &_arrears.front();
}

bool ArchiveAnnotations::catchUp() {
    while (Arrear* const arrear = nextArrear()) {
        if (!reduce(*arrear)) return false;
    }
    return true;
}

bool ArchiveAnnotations::catchUpInSteps() {
    for (;;) {
        std::unique_lock lock(_mutex);
        const auto begin = std::chrono::steady_clock::now();
        if (!makeReady()) return false;
        Arrear* const arrear = nextArrear();
        if (!arrear) return true;
        if (!reduce(*arrear)) return false;
        lock.unlock();
        // Sleeps about as long as the step held _mutex, so that others get roughly half the time
        // for the archive.
        std::this_thread::sleep_for(std::chrono::steady_clock::now() - begin);
    }
}

bool ArchiveAnnotations::reduce(Arrear& arrear) {
    if (_table.isResting()) return false;
    // Until the last step, a killed server leaves a table that describes the rest as well as
    // before.
    const bool isLast = arrear.restarts.empty();
    if (!(isLast ? moveTable(arrear.length) : writePortion(arrear.restarts))) {
        _isInDoubt = true;
        return kLog.fail("handleArchiveSliceRemoval",
                         isLast ? "Failed to adjust AnnotationAction offsets."
                                : "Failed to update AnnotationAction");
    }
    if (!isLast) return true;
    const std::lock_guard lock(_logMutex);
    // Both go under one lock, because followInLog() counts on the arrears lining up with the
    // pending cuts.
    _arrears.pop_front();
    _cuts.finish();
    return true;
}

bool ArchiveAnnotations::writePortion(std::vector<Restart>& restarts) {
    // Taken from the end, so that erasing a finished portion moves nothing. 250 restarts go in
    // portions of 100, 100 and 50, and a fourth step moves the table.
    const auto begin = restarts.end() - std::min(kRestartsAtOnce, std::ssize(restarts));
    const auto writeWith = [&](AnnotationPayloadArchive* payloadStore) {
        return _table.transact([&] { return write({begin, restarts.end()}, payloadStore); });
    };
    const auto isConnected = [&] { return _table.getLastOffset(_archiveID).has_value(); };
    // After a lost connection, another try does no harm, even if all was done. What a payload store
    // refuses to remove stays behind.
    const bool isDone = writeWith(_payloadStore()) ||
                        (isConnected() && (writeWith(_payloadStore()) || writeWith(nullptr)));
    if (isDone) restarts.erase(begin, restarts.end());
    return isDone;
}

bool ArchiveAnnotations::write(std::span<const Restart> restarts,
                               AnnotationPayloadArchive* payloadStore) {
    std::vector<const AnnotationAction*> changed;
    std::list<AnnotationAction*> past;
    for (const Restart& restart : restarts) {
        for (const auto& action : restart.past) past.push_back(action.get());
        AnnotationAction* const creation = restart.creation.get();
        if (!creation) continue;
        // Numbered creations whose payloads need not move are collected for one updateAll(); the
        // others go singly, with their previous offset.
        if (creation->getNumber() != 0 && !(payloadStore && _movesPayloads)) {
            changed.push_back(creation);
        } else if (!_table.update(_archiveID, creation, restart.previousOffset, payloadStore)) {
            return false;
        }
    }
    return _table.updateAll(_archiveID, changed) &&
           _table.removeAll(_archiveID, past, payloadStore);
}

bool ArchiveAnnotations::moveTable(Offset length) {
    const auto move = [&] {
        // An earlier try may have moved the rows although it was reported as failed. Asking first
        // keeps a repeat from shifting them twice.
        const auto isDone = hasTableFollowed();
        if (!isDone || *isDone) return isDone.has_value();
        const auto lastOffset = _table.getLastOffset(_archiveID);
        if (!lastOffset) return false;
        // Noted before the shift: if the last action is at 900 and the cut is 300 long, it ends up
        // at 600, so finding none at 900 shows that the table has followed.
        _cuts.noteLastOffset(*lastOffset);
        return _table.adjust(_archiveID, length, _payloadStore());
    };
    // A payload store may refuse its part, without which its rows are still found.
    return _table.transact(move) || move() || hasTableFollowed() == true;
}

// Empty means that the table could not be asked; false also covers a cut whose last offset has not
// been noted yet.
std::optional<bool> ArchiveAnnotations::hasTableFollowed() {
    const auto cut = _cuts.get(0);
    if (!cut || !cut->lastOffset) return false;
    if (*cut->lastOffset == 0) return true;
    const auto isUnmoved = _table.hasActionAt(_archiveID, *cut->lastOffset);
    return isUnmoved ? std::optional(!*isUnmoved) : std::nullopt;
}

}  // namespace quarnel::strell
