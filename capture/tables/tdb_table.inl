#pragma once

#include <algorithm>

#include "capture/tables/tdb_table.h"

namespace tdb::detail {

/// One field of every row, in the order in which a table lists its rows.
template <class Field, class Rows, class Selector>
std::vector<Field> list(const Rows& rows, Selector select) {
    using listing = std::conditional_t<Rows::template has_index<order>, order, key>;
    std::vector<Field> fields;
    fields.reserve(rows.size());
    for (const auto& row : rows.template index<listing>()) fields.push_back(select(row));
    return fields;
}

/// What undoing a change of this type does to its row.
inline tdb_event_type inverse(tdb_event_type event) {
    if (event == TDB_ADD_EVENT) return TDB_REMOVE_EVENT;
    return event == TDB_REMOVE_EVENT ? TDB_ADD_EVENT : event;
}

}  // namespace tdb::detail

template <class K, class V, class... Tags>
tdb_table_store<K, V, Tags...>::tdb_table_store(std::string table_name)
    : tdb_table_common_with_key<K, V>(std::move(table_name)) {}

template <class K, class V, class... Tags>
tdb_table_store<K, V, Tags...>::~tdb_table_store() {
    // Posted callbacks get a pointer to the table, so they must end before the rows go.
    this->cancel_posted_jobs();
}

template <class K, class V, class... Tags>
bool tdb_table_store<K, V, Tags...>::has_key(const K& key) const {
    return rows.find(key) != nullptr;
}

template <class K, class V, class... Tags>
bool tdb_table_store<K, V, Tags...>::get(const K& key, V& value) const {
    const value_type* row = rows.find(key);
    if (row) value = row->value;
    return row != nullptr;
}

template <class K, class V, class... Tags>
std::vector<K> tdb_table_store<K, V, Tags...>::keys() const {
    return tdb::detail::list<K>(rows, tdb::key());
}

template <class K, class V, class... Tags>
std::vector<V> tdb_table_store<K, V, Tags...>::values() const {
    return tdb::detail::list<V>(rows, tdb::data());
}

template <class K, class V, class... Tags>
std::vector<std::any> tdb_table_store<K, V, Tags...>::keys_as_any() const {
    std::vector<std::any> wrapped;
    wrapped.reserve(rows.size());
    for (const value_type& row : rows) wrapped.push_back(std::any(row.key));
    return wrapped;
}

template <class K, class V, class... Tags>
bool tdb_table_store<K, V, Tags...>::compare(const tdb_table_common& other, bool) const {
    return compare_with(other, [](const V& a, const V& b) { return a == b; });
}

template <class K, class V, class... Tags>
bool tdb_table_store<K, V, Tags...>::compare_with(const tdb_table_common& other,
                                                  bool (*same)(const V&, const V&)) const {
    const auto* peer = dynamic_cast<const tdb_table_store*>(&other);
    if (!peer || peer->rows.size() != rows.size()) return false;
    return std::equal(rows.begin(), rows.end(), peer->rows.begin(),
                      [same](const value_type& a, const value_type& b) {
                          return a.key == b.key && same(a.value, b.value);
                      });
}

// Each change tests its precondition again after the announcement, whose listeners may have
// changed the table.

template <class K, class V, class... Tags>
bool tdb_table_store<K, V, Tags...>::add(K key, V value) {
    if (!can_add(key, value)) return false;
    announce(TDB_ADD_EVENT, key, value);
    if (!can_add(key, value)) return false;

    record<tdb_change_add<K, V>>(key, value);
    ++this->change_count;
    rows.insert(key, value);
    confirm(TDB_ADD_EVENT, key, value);
    return true;
}

template <class K, class V, class... Tags>
bool tdb_table_store<K, V, Tags...>::edit(K key, V value) {
    if (!can_edit(key, value)) return false;
    announce(TDB_EDIT_EVENT, key, value);
    if (!can_edit(key, value)) return false;

    if (this->wants_records()) {
        auto change = std::make_shared<tdb_change_edit<K, V>>(this);
        change->key = key;
        change->old_value = rows.find(key)->value;
        change->new_value = value;
        this->push_edit(std::move(change));
    }
    ++this->change_count;
    rows.replace_value(key, value);
    confirm(TDB_EDIT_EVENT, key, value);
    return true;
}

template <class K, class V, class... Tags>
bool tdb_table_store<K, V, Tags...>::add_or_edit(const K& key, const V& value) {
    return has_key(key) ? edit(key, value) : add(key, value);
}

template <class K, class V, class... Tags>
bool tdb_table_store<K, V, Tags...>::remove(K key, bool report) {
    if (has_key(key)) {
        announce(TDB_REMOVE_EVENT, key, V{});
        if (erase_recorded(key)) {
            confirm(TDB_REMOVE_EVENT, key, V{});
            return true;
        }
    }
    if (report) this->refuse(refusal::remove_absent);
    return false;
}

template <class K, class V, class... Tags>
void tdb_table_store<K, V, Tags...>::remove_if(
    const std::function<bool(const value_type&)>& matches) {
    remove_batch([&](std::vector<K>& doomed) {
        for (const value_type& row : rows) {
            if (matches(row)) doomed.push_back(row.key);
        }
    });
}

template <class K, class V, class... Tags>
bool tdb_table_store<K, V, Tags...>::load(const std::vector<K>& keys,
                                          const std::vector<V>& values) {
    if (values.size() < keys.size()) return this->refuse(refusal::load);
    this->begin_load();
    for (std::size_t i = 0; i < keys.size(); ++i) store(keys[i], values[i]);
    this->end_load();
    return true;
}

template <class K, class V, class... Tags>
void tdb_table_store<K, V, Tags...>::clear() {
    this->begin_clear();
    rows.clear();
    this->end_clear();
}

template <class K, class V, class... Tags>
void tdb_table_store<K, V, Tags...>::apply_edit(const tdb_change_base* change, bool undo) {
    ++this->change_count;
    if (!change) return;

    const auto* keyed =
        static_cast<const tdb_change_with_key<K>*>(change->table == this ? change : nullptr);
    if (!keyed || !replay(*keyed, undo)) {
        this->refuse(refusal::replay);
        return;
    }
    const tdb_event_type event = undo ? tdb::detail::inverse(change->type) : change->type;
    this->call_undo_hooks(event);
    this->undo_redo(event, this, keyed->key, V{});
}

template <class K, class V, class... Tags>
bool tdb_table_store<K, V, Tags...>::can_add(const K& key, const V& value) const {
    if (has_key(key) || rows.is_taken(key, value)) return this->refuse(refusal::add);
    return true;
}

template <class K, class V, class... Tags>
bool tdb_table_store<K, V, Tags...>::can_edit(const K& key, const V& value) const {
    if (!has_key(key)) return this->refuse(refusal::edit_absent);
    if (rows.is_taken(key, value)) return this->refuse(refusal::edit_taken);
    return true;
}

template <class K, class V, class... Tags>
void tdb_table_store<K, V, Tags...>::announce(tdb_event_type event, const K& key, const V& value) {
    this->call_pre_hooks(event);
    this->pre_change(event, this, key, value);
}

template <class K, class V, class... Tags>
void tdb_table_store<K, V, Tags...>::confirm(tdb_event_type event, const K& key, const V& value) {
    this->call_post_hooks(event);
    this->post_change(event, this, key, value);
}

template <class K, class V, class... Tags>
template <class Record>
void tdb_table_store<K, V, Tags...>::record(const K& key, const V& value) {
    if (!this->wants_records()) return;
    auto change = std::make_shared<Record>(this);
    change->key = key;
    change->value = value;
    this->push_edit(std::move(change));
}

template <class K, class V, class... Tags>
bool tdb_table_store<K, V, Tags...>::erase_recorded(const K& key) {
    const value_type* row = rows.find(key);
    if (!row) return false;
    record<tdb_change_remove<K, V>>(key, row->value);
    ++this->change_count;
    return rows.erase(key);
}

template <class K, class V, class... Tags>
void tdb_table_store<K, V, Tags...>::remove_batch(
    const std::function<void(std::vector<K>&)>& collect) {
    this->call_pre_hooks(TDB_REMOVE_EVENT);
    std::vector<K> doomed;
    collect(doomed);
    if constexpr (sizeof...(Tags) > 0) {
        if (!std::is_sorted(doomed.begin(), doomed.end())) std::sort(doomed.begin(), doomed.end());
    }
    for (const K& key : doomed) erase_recorded(key);
    this->call_post_hooks(TDB_REMOVE_EVENT);
}

template <class K, class V, class... Tags>
bool tdb_table_store<K, V, Tags...>::store(const K& key, const V& value) {
    constexpr bool overwrites = sizeof...(Tags) == 0;
    return rows.insert(key, value) || (overwrites && rows.replace_value(key, value));
}

template <class K, class V, class... Tags>
bool tdb_table_store<K, V, Tags...>::replay(const tdb_change_with_key<K>& change, bool undo) {
    switch (change.type) {
        case TDB_ADD_EVENT: {
            const auto& added = static_cast<const tdb_change_add<K, V>&>(change);
            return undo ? rows.erase(added.key) : store(added.key, added.value);
        }
        case TDB_EDIT_EVENT: {
            const auto& edited = static_cast<const tdb_change_edit<K, V>&>(change);
            return rows.replace_value(edited.key, undo ? edited.old_value : edited.new_value);
        }
        case TDB_REMOVE_EVENT: {
            const auto& removed = static_cast<const tdb_change_remove<K, V>&>(change);
            return undo ? store(removed.key, removed.value) : rows.erase(removed.key);
        }
        default: return false;
    }
}
