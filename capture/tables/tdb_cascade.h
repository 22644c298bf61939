#pragma once

#include "capture/tables/tdb_table_common_with_key.h"

namespace Fenra {

/// A cascade rule: told of a removed key, it removes the rows of a target table that refer to it.
template <class K, class V, class Target, class Selector>
class Remove {
public:
    Remove(Target& target, Selector selector) : m_Target(&target), m_Selector(selector) {}

    void operator()(tdb_event_type event, tdb_table_common*, const K& key, const V&) const {
        if (event == TDB_REMOVE_EVENT) m_Target->remove_where(m_Selector, key);
    }

private:
    Target* m_Target;
    Selector m_Selector;
};

/// From now on, removing a row of `source` also removes the rows of `target` whose selected field
/// equals its key. The target must live as long as the source is changed.
///
/// The target fires no signal for these rows, so cascades go one level deep. Loading, clearing,
/// undoing and redoing never cascade.
template <class K, class V, class Target, class Selector>
void AddRemoveDependency(tdb_table_common_with_key<K, V>& source, Target& target,
                         Selector selector) {
    source.post_change.AddSynchronous(Remove<K, V, Target, Selector>(target, selector));
}

}  // namespace Fenra
