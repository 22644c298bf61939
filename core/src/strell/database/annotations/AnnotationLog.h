#pragma once

#include <algorithm>
#include <array>
#include <compare>
#include <deque>
#include <limits>
#include <map>
#include <optional>
#include <set>
#include <unordered_map>
#include <utility>
#include <vector>

#include "quarnel/strell/protocol/AnnotationAction.h"

namespace quarnel::strell {

/// The actions of one archive in memory, indexed by offset and by annotation. A question about one
/// annotation takes logarithmic time; one about many, time in proportion to their number.
class AnnotationLog {
public:
    using Offset = unsigned long long;
    using ID = unsigned int;
    using Revision = unsigned long long;
    using Owner = AnnotationAction::Owner;

    static constexpr Offset kEnd = std::numeric_limits<Offset>::max();

    /// An action's place in the log.
    struct Key {
        Offset position = 0;  ///< From where the archive once began; see `offsetOf`.
        unsigned int number = 0;
        Revision arrival = 0;  ///< Orders the actions of a table that does not number them.

        auto operator<=>(const Key&) const = default;
    };
    using Keys = std::vector<Key>;

    /// From an annotation's first `CREATE` to the first `CLEAR` after that, if there is one.
    struct Lifetime {
        Key creation;
        std::optional<Key> end;
    };

    AnnotationLog();

    /// The action has an annotation. One that is not of the four stored events is dropped.
    void add(Owner action);
    Owner take(Key key);
    /// Moves every action back, but not below 0. That takes no time, however many there are.
    void shift(Offset amount);

    Offset offsetOf(const Key& key) const { return key.position - std::min(key.position, _start); }
    AnnotationAction& at(const Key& key) const;
    ID idAt(const Key& key) const { return at(key).getAnnotation()->getID(); }
    /// In order, from `first` to `last` inclusive.
    Keys between(Offset first, Offset last) const;
    /// In order.
    Keys historyOf(ID id) const;
    std::optional<Offset> lastOffset() const;

    /// The annotations that have an action at or before, and at or after, the offset.
    std::vector<ID> begunBy(Offset offset) const;
    std::vector<ID> unfinishedAt(Offset offset) const;
    /// Those that were moved, modified or cleared at or before the offset, each once.
    std::vector<ID> changedBy(Offset offset) const;

    std::optional<Lifetime> lifetimeOf(ID id) const;
    /// The annotation's latest action at or before the offset; nothing counts after a `CLEAR`.
    std::optional<Key> latest(ID id, Offset offset) const;
    /// Its earliest action at or after the offset.
    std::optional<Key> earliest(ID id, Offset offset) const;
    /// A `STATUS` with the offset and number of its `CREATE`; null unless it is live.
    Owner stateOf(ID id, Offset offset) const;

    /// Grows with each change, and is never that of another log.
    Revision revision() const { return _revision; }
    /// The annotations that were changed after `revision`; nothing when that is too long ago.
    std::optional<std::vector<ID>> changedSince(Revision revision) const;

private:
    /// An annotation's keys, by event.
    using History = std::array<std::set<Key>, AnnotationAction::STATUS>;

    /// The range of positions that lie at an offset; a shift may have left several at 0.
    Offset firstPositionAt(Offset offset) const { return offset == 0 ? 0 : lastPositionAt(offset); }
    Offset lastPositionAt(Offset offset) const { return _start + std::min(offset, kEnd - _start); }

    const History& historyFor(ID id) const;
    /// Keeps the indexes and the journal in step with what `edit` does to the history.
    template <class Edit>
    void editHistory(ID id, Edit edit);

    Offset _start = 0;  ///< The position of offset 0.
    std::map<Key, Owner> _actions;
    std::unordered_map<ID, History> _histories;
    std::set<std::pair<Offset, ID>> _byFirstPosition;
    std::set<std::pair<Offset, ID>> _byLastPosition;

    std::deque<std::pair<Revision, ID>> _journal;  ///< Every change after `_journalStart`.
    Revision _journalStart;
    Revision _revision;
};

}  // namespace quarnel::strell
