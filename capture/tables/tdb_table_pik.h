#pragma once

#include <iterator>

#include "capture/tables/tdb_table.h"

/// A table that hands out its own keys. K wraps an unsigned `K::integer_type`, converts to and from
/// it, and is the invalid key when built without a value.
template <class K, class V, class... Tags>
class tdb_table_pik : public tdb_table_store<K, V, Tags...> {
    using base = tdb_table_store<K, V, Tags...>;
    using integer = typename K::integer_type;

public:
    using base::add;
    using base::base;

    /// Uses up the next key, passing over the invalid key and those that rows already have.
    K take_next_key() {
        K key(next_key++);
        while (key == K{} || this->has_key(key)) key = K(next_key++);
        return key;
    }

    /// Adds a row under a new key and returns that; the invalid key when the row is refused.
    K add_next(const V& value) {
        const K key = take_next_key();
        return this->add_new(key, value) ? key : K{};
    }
    K add(const V& value) { return add_next(value); }

    void end_load() override {
        base::end_load();
        if (!this->empty()) next_key = static_cast<integer>(std::prev(this->rows.end())->key) + 1;
    }

    /// Only a load lowers it, so the key of a removed row is not handed out again.
    integer next_key = 0;
};

/// A set of generated keys.
template <class K>
class tdb_table_pik_only : public tdb_table_pik<K, zelm::dummy> {
    using base = tdb_table_pik<K, zelm::dummy>;

public:
    using base::add;
    using base::base;

    K add() { return this->add_next({}); }
    bool add(const K& key) { return add(key, {}); }
};

/// Generated keys and an index on the value: `tdb::data` or `tdb::unique_data`. `tdb::order` may
/// follow, and makes the table list its rows in insertion order.
template <class K, class V, class DataTag = tdb::data, class... OrderTag>
using tdb_table_ui_enhanced = tdb_table_pik<K, V, DataTag, OrderTag...>;
