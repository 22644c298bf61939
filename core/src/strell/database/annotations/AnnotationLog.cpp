#include "core/src/strell/database/annotations/AnnotationLog.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <span>

namespace quarnel::strell {

namespace {

using Key = AnnotationLog::Key;
using Offset = AnnotationLog::Offset;
using KeySets = std::span<const std::set<Key>>;

constexpr std::size_t kJournalLength = 1024;

AnnotationLog::Revision nextRevision() {
    static std::atomic<AnnotationLog::Revision> last;
    return ++last;
}

/// Sorts after every action at the position.
Key after(Offset position) {
    return {position, ~0u, ~0ull};
}

std::optional<Key> lastUpTo(KeySets sets, Offset position) {
    std::optional<Key> last;
    for (const auto& keys : sets) {
        const auto end = keys.upper_bound(after(position));
        if (end != keys.begin() && last < *std::prev(end)) last = *std::prev(end);
    }
    return last;
}

std::optional<Key> firstFrom(KeySets sets, const Key& start) {
    std::optional<Key> first;
    for (const auto& keys : sets) {
        const auto found = keys.lower_bound(start);
        if (found != keys.end() && (!first || *found < *first)) first = *found;
    }
    return first;
}

KeySets only(KeySets history, AnnotationAction::EventEnum event) {
    return history.subspan(event, 1);
}

}  // namespace

AnnotationLog::AnnotationLog() : _journalStart(nextRevision()), _revision(_journalStart) {}

template <class Edit>
void AnnotationLog::editHistory(ID id, Edit edit) {
    History& history = _histories[id];
    if (const auto first = firstFrom(history, {})) {
        _byFirstPosition.erase({first->position, id});
        _byLastPosition.erase({lastUpTo(history, kEnd)->position, id});
    }
    edit(history);
    if (const auto first = firstFrom(history, {})) {
        _byFirstPosition.emplace(first->position, id);
        _byLastPosition.emplace(lastUpTo(history, kEnd)->position, id);
    } else {
        _histories.erase(id);
    }

    _revision = nextRevision();
    _journal.emplace_back(_revision, id);
    if (_journal.size() > kJournalLength) {
        _journalStart = _journal.front().first;
        _journal.pop_front();
    }
}

void AnnotationLog::add(Owner action) {
    const auto event = action->getEventID();
    if (event >= AnnotationAction::STATUS) return;
    const Key key{lastPositionAt(action->getOffset()), action->getNumber(), _revision};
    editHistory(action->getAnnotation()->getID(),
                [&](History& history) { history[event].insert(key); });
    _actions.emplace(key, std::move(action));
}

AnnotationAction& AnnotationLog::at(const Key& key) const {
    AnnotationAction& action = *_actions.at(key);
    action.setOffset(offsetOf(key));
    return action;
}

AnnotationLog::Owner AnnotationLog::take(Key key) {
    at(key);
    Owner action = std::move(_actions.extract(key).mapped());
    editHistory(action->getAnnotation()->getID(),
                [&](History& history) { history[action->getEventID()].erase(key); });
    return action;
}

void AnnotationLog::shift(Offset amount) {
    _start = lastPositionAt(amount);
    _revision = _journalStart = nextRevision();
    _journal.clear();
}

AnnotationLog::Keys AnnotationLog::between(Offset first, Offset last) const {
    Keys keys;
    for (auto entry = _actions.lower_bound({firstPositionAt(first)});
         entry != _actions.end() && entry->first.position <= lastPositionAt(last); ++entry) {
        keys.push_back(entry->first);
    }
    return keys;
}

const AnnotationLog::History& AnnotationLog::historyFor(ID id) const {
    static const History kNone;
    const auto found = _histories.find(id);
    return found == _histories.end() ? kNone : found->second;
}

AnnotationLog::Keys AnnotationLog::historyOf(ID id) const {
    Keys all;
    for (const auto& keys : historyFor(id)) all.insert(all.end(), keys.begin(), keys.end());
    std::ranges::sort(all);
    return all;
}

std::optional<Offset> AnnotationLog::lastOffset() const {
    if (_actions.empty()) return std::nullopt;
    return offsetOf(_actions.rbegin()->first);
}

std::vector<AnnotationLog::ID> AnnotationLog::begunBy(Offset offset) const {
    std::vector<ID> ids;
    for (const auto& [first, id] : _byFirstPosition) {
        if (first > lastPositionAt(offset)) break;
        ids.push_back(id);
    }
    return ids;
}

std::vector<AnnotationLog::ID> AnnotationLog::unfinishedAt(Offset offset) const {
    std::vector<ID> ids;
    std::transform(_byLastPosition.lower_bound({firstPositionAt(offset), 0}), _byLastPosition.end(),
                   std::back_inserter(ids), [](const auto& entry) { return entry.second; });
    return ids;
}

std::vector<AnnotationLog::ID> AnnotationLog::changedBy(Offset offset) const {
    std::set<ID> ids;
    for (auto entry = _actions.lower_bound({_start});
         entry != _actions.end() && entry->first.position <= lastPositionAt(offset); ++entry) {
        const AnnotationAction& action = *entry->second;
        if (action.getEventID() != AnnotationAction::CREATE) {
            ids.insert(action.getAnnotation()->getID());
        }
    }
    return {ids.begin(), ids.end()};
}

std::optional<AnnotationLog::Lifetime> AnnotationLog::lifetimeOf(ID id) const {
    const History& history = historyFor(id);
    const auto creation = firstFrom(only(history, AnnotationAction::CREATE), {});
    if (!creation) return std::nullopt;
    return Lifetime{*creation, firstFrom(only(history, AnnotationAction::CLEAR), *creation)};
}

std::optional<Key> AnnotationLog::latest(ID id, Offset offset) const {
    const History& history = historyFor(id);
    const auto clearing = firstFrom(only(history, AnnotationAction::CLEAR), {});
    return clearing && offsetOf(*clearing) <= offset ? clearing
                                                     : lastUpTo(history, lastPositionAt(offset));
}

std::optional<Key> AnnotationLog::earliest(ID id, Offset offset) const {
    return firstFrom(historyFor(id), {firstPositionAt(offset)});
}

AnnotationLog::Owner AnnotationLog::stateOf(ID id, Offset offset) const {
    const auto lifetime = lifetimeOf(id);
    if (!lifetime || offset < offsetOf(lifetime->creation)) return nullptr;
    if (lifetime->end && offsetOf(*lifetime->end) <= offset) return nullptr;

    const History& history = historyFor(id);
    const Key creation = lifetime->creation;
    const auto lastOf = [&](AnnotationAction::EventEnum event) {
        const auto last = lastUpTo(only(history, event), lastPositionAt(offset));
        return std::max(creation, last.value_or(creation));
    };
    const Key content = lastOf(AnnotationAction::MODIFY);
    const Key placement = std::max(content, lastOf(AnnotationAction::MOVE));

    Owner state = AnnotationAction::make(AnnotationAction::STATUS, offsetOf(creation),
                                         *at(content).getAnnotation());
    if (!state) return nullptr;
    state->setNumber(creation.number);
    state->getAnnotation()->setSource(at(creation).getAnnotation()->getSource());
    state->getAnnotation()->setPosition(at(placement).getAnnotation()->getPosition());
    return state;
}

std::optional<std::vector<AnnotationLog::ID>> AnnotationLog::changedSince(Revision revision) const {
    if (revision < _journalStart) return std::nullopt;
    std::vector<ID> ids;
    for (auto change = _journal.rbegin(); change != _journal.rend() && change->first > revision;
         ++change) {
        ids.push_back(change->second);
    }
    return ids;
}

}  // namespace quarnel::strell
