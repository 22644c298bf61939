#pragma once

#include <set>
#include <utility>
#include <vector>

#include "capture/tables/tdb_table.h"

/// An ordered list of ids with a value each. A row's key is (id, previous id, next id), with the
/// invalid id at both ends, so that the order is undone and redone like any other data.
///
/// A list edit is made of several recorded changes: wrap it in a compound edit for one undo step.
template <class K, class V>
class tdb_table_sequenced : public tdb_table_3id<K, K, K, V> {
    using base = tdb_table_3id<K, K, K, V>;
    using row = typename base::value_type;

public:
    using base::add_or_edit;
    using base::base;
    using base::get;

    bool has_id(const K& id) const { return find(id) != nullptr; }

    bool get(const K& id, V& value) const {
        const row* found = find(id);
        if (found) value = found->value;
        return found != nullptr;
    }

    /// The ids and values in list order, up to a broken link or a loop.
    std::vector<std::pair<K, V>> ordered_rows() const {
        std::vector<std::pair<K, V>> listed;
        listed.reserve(this->size());
        std::set<K> seen;
        const row* current = this->rows.template index<tdb::second>().find(none);
        for (; current && seen.insert(current->first()).second; current = find(current->third())) {
            listed.emplace_back(current->first(), current->value);
        }
        return listed;
    }

    std::vector<K> ordered_ids() const { return ordered(&std::pair<K, V>::first); }

    /// In list order, whereas `keys` is in the order of the ids.
    std::vector<V> values() const override { return ordered(&std::pair<K, V>::second); }

    /// False when the id is invalid or already in the list.
    bool push_back(K id, V value) {
        if (id == none || has_id(id)) return this->refuse(base::refusal::add);
        const row* last = this->rows.template index<tdb::third>().find(none);
        const K previous = last ? last->first() : none;
        if (last) relink(*last, last->second(), id);
        return this->add({id, previous, none}, std::move(value));
    }

    /// Takes the id out and joins its neighbours; false when it is not in the list.
    bool unlink(const K& id) {
        const row* found = find(id);
        if (!found) return false;
        const K previous = found->second();
        const K next = found->third();
        this->remove(found->key);
        if (const row* before = find(previous)) relink(*before, before->second(), next);
        if (const row* after = find(next)) relink(*after, previous, after->third());
        return true;
    }

    /// Changes the id's value in place, or appends the id.
    bool add_or_edit(const K& id, const V& value) {
        const row* found = find(id);
        return found ? this->edit(found->key, value) : push_back(id, value);
    }

private:
    static constexpr K none{};

    const row* find(const K& id) const { return this->rows.template index<tdb::first>().find(id); }

    /// Takes copies, because the stored row does not survive the removal.
    void relink(row old, K previous, K next) {
        this->remove(old.key);
        this->add({old.first(), previous, next}, old.value);
    }

    template <class Field>
    std::vector<Field> ordered(Field std::pair<K, V>::*field) const {
        std::vector<Field> fields;
        fields.reserve(this->size());
        for (auto& entry : ordered_rows()) fields.push_back(std::move(entry.*field));
        return fields;
    }
};
