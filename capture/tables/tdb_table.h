#pragma once

#include "capture/tables/tdb_rows.h"
#include "capture/tables/tdb_table_common_with_key.h"

/// A table that keeps its rows in memory, with a secondary index for each tag.
///
/// An add, an edit or a removal runs, in this order: `pre_hooks`, `pre_change`, the record to
/// `edit_sink`, the change itself, `post_hooks`, `post_change`. Hooks and subscribers may change
/// the table. Keys and values are taken as copies, so they may come from the table's own rows.
///
/// The members are defined in tdb_table.inl, for the one file that instantiates a table.
template <class K, class V, class... Tags>
class tdb_table_store : public tdb_table_common_with_key<K, V> {
public:
    using storage = tdb_rows<K, V, Tags...>;
    using value_type = tdb_row<K, V>;

    explicit tdb_table_store(std::string table_name);
    ~tdb_table_store() override;

    bool has_key(const K& key) const;
    bool get(const K& key, V& value) const override;

    /// In insertion order where the table has the index `tdb::order`.
    std::vector<K> keys() const override;
    std::vector<V> values() const override;
    std::vector<std::any> keys_as_any() const override;

    std::size_t size() const override { return rows.size(); }
    bool empty() const override { return rows.empty(); }
    bool compare(const tdb_table_common& other, bool flag = false) const override;

    /// Like `compare`, with values judged by `same`.
    bool compare_with(const tdb_table_common& other, bool (*same)(const V&, const V&)) const;

    /// False when the key is present.
    bool add(K key, V value);

    /// For callers who know that the key is absent; should it not be, the row is refused.
    bool add_new(const K& key, const V& value) { return add(key, value); }

    /// False when the key is absent.
    bool edit(K key, V value);
    bool add_or_edit(const K& key, const V& value);

    /// False when the key is absent, which is logged only with `report`.
    bool remove(K key, bool report = true);

    /// Removes every row that `matches`, recording each in key order. The hooks run once around
    /// the whole removal, even an empty one, and no signal fires.
    void remove_if(const std::function<bool(const value_type&)>& matches);

    /// `remove_if` for the rows whose selected field equals `id`. Where `select` is the tag of one
    /// of the table's indexes, no other row is visited.
    template <class Selector, class Id>
    void remove_where(Selector select, const Id& id) {
        if constexpr (storage::template has_index<Selector>) {
            remove_batch([&](std::vector<K>& doomed) {
                for (const value_type& row : rows.template index<Selector>().equal_range(id)) {
                    doomed.push_back(row.key);
                }
            });
        } else {
            remove_if([&](const value_type& row) { return select(row) == id; });
        }
    }

    /// Of a repeated key a map table keeps the last row, a table with indexes the first.
    bool load(const std::vector<K>& keys, const std::vector<V>& values) override;
    void clear() override;

    /// A record that no longer fits, as after `load` or `clear`, is logged and skipped.
    void apply_edit(const tdb_change_base* change, bool undo) override;

    storage rows;

protected:
    using refusal = tdb_table_common::refusal;

private:
    bool can_add(const K& key, const V& value) const;
    bool can_edit(const K& key, const V& value) const;
    void announce(tdb_event_type event, const K& key, const V& value);
    void confirm(tdb_event_type event, const K& key, const V& value);

    template <class Record>
    void record(const K& key, const V& value);

    bool erase_recorded(const K& key);
    void remove_batch(const std::function<void(std::vector<K>&)>& collect);
    bool store(const K& key, const V& value);
    bool replay(const tdb_change_with_key<K>& change, bool undo);
};

/// Rows under keys that the caller chooses.
template <class K, class V>
using tdb_table_map = tdb_table_store<K, V>;

template <class K, class V>
using tdb_table = tdb_table_map<K, V>;

template <class K, class V, class Tag, class... MoreTags>
using tdb_table_multi_index_base = tdb_table_store<K, V, Tag, MoreTags...>;

/// Rows under a key of two ids, with an index on each.
template <class K1, class K2, class V>
using tdb_table_2id = tdb_table_multi_index_base<std::pair<K1, K2>, V, tdb::first, tdb::second>;

/// Rows under a key of three ids, with an index on each.
template <class K1, class K2, class K3, class V>
using tdb_table_3id =
    tdb_table_multi_index_base<std::tuple<K1, K2, K3>, V, tdb::first, tdb::second, tdb::third>;
