#include "core/src/strell/database/annotations/Replay.h"

#include <algorithm>
#include <utility>

namespace quarnel::strell::replay {

namespace {

using Owner = AnnotationAction::Owner;

void append(Actions& result, Owner action) {
    if (!action) return;
    result.push_back(action.get());
    action.release();
}

/// The action that takes a player back over `action` to the state just before `offset`; null when
/// the annotation has none there.
Owner undo(const AnnotationLog& log, const AnnotationAction& action, Offset offset) {
    const auto event = action.getEventID();
    const bool isCreation = event == AnnotationAction::CREATE;
    Owner undoing =
        isCreation ? action.clone()
                   : log.stateOf(action.getAnnotation()->getID(), offset == 0 ? 0 : offset - 1);
    if (!undoing) return nullptr;
    undoing->setEventID(isCreation                         ? AnnotationAction::CLEAR
                        : event == AnnotationAction::CLEAR ? AnnotationAction::CREATE
                                                           : event);
    undoing->setOffset(action.getOffset());
    undoing->setNumber(action.getNumber());
    return undoing;
}

/// The keys that `pick` finds for the annotations, in order and each once.
template <class Pick>
AnnotationLog::Keys collect(const std::vector<ID>& ids, Pick pick) {
    AnnotationLog::Keys keys;
    for (const ID id : ids) {
        if (const auto key = pick(id)) keys.push_back(*key);
    }
    std::ranges::sort(keys);
    keys.erase(std::unique(keys.begin(), keys.end()), keys.end());
    return keys;
}

}  // namespace

void forward(const AnnotationLog& log, const std::vector<ID>& ids, Offset offset, Actions& result) {
    auto keys = collect(ids, [&](ID id) { return log.latest(id, offset); });
    std::ranges::reverse(keys);
    for (const auto& key : keys) append(result, log.at(key).clone());
}

void backward(const AnnotationLog& log, const std::vector<ID>& ids, Offset offset,
              Actions& result) {
    for (const auto& key : collect(ids, [&](ID id) { return log.earliest(id, offset); })) {
        append(result, undo(log, log.at(key), offset));
    }
}

void range(const AnnotationLog& log, Offset first, Offset last, bool reverse, Actions& result) {
    for (const auto& key : log.between(first, last)) {
        const AnnotationAction& action = log.at(key);
        append(result, reverse ? undo(log, action, action.getOffset()) : action.clone());
    }
}

void states(const AnnotationLog& log, Offset offset, bool clearedOnly, Actions& result) {
    const auto creationIfLive = [&](ID id) -> std::optional<AnnotationLog::Key> {
        const auto lifetime = log.lifetimeOf(id);
        if (!lifetime) return {};
        const bool isLive = lifetime->end ? log.offsetOf(*lifetime->end) > offset : !clearedOnly;
        return isLive ? std::optional(lifetime->creation) : std::nullopt;
    };
    for (const auto& creation : collect(log.begunBy(offset), creationIfLive)) {
        append(result, log.stateOf(log.idAt(creation), offset));
    }
}

}  // namespace quarnel::strell::replay
