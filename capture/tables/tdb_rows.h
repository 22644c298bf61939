#pragma once

#include <concepts>
#include <set>
#include <utility>

#include "capture/tables/tdb_index.h"

/// The storage of a table: rows by ascending unique key, with a secondary index for each tag.
///
///     for (const auto& row : table.rows) ...
///     for (const auto& row : table.rows.index<tdb::first>().equal_range(image)) ...
///
/// A row stays in place until it is erased. Changes made here bypass the table's hooks, signals,
/// history and change count, which is what a file reader between `begin_load` and `end_load` wants.
template <class K, class V, class... Tags>
class tdb_rows {
    using node = tdb_node<K, V, sizeof...(Tags)>;

    struct by_key {
        using is_transparent = void;
        bool operator()(const node& a, const node& b) const { return a.key < b.key; }
        bool operator()(const node& a, const K& b) const { return a.key < b; }
        bool operator()(const K& a, const node& b) const { return a < b.key; }
    };
    using node_set = std::set<node, by_key>;

public:
    using value_type = tdb_row<K, V>;
    using iterator = typename node_set::const_iterator;

    template <class Tag>
    static constexpr bool has_index = std::same_as<Tag, tdb::key> ||
                                      (std::derived_from<Tags, Tag> || ...);

    tdb_rows() = default;
    tdb_rows(const tdb_rows&) = delete;
    tdb_rows& operator=(const tdb_rows&) = delete;

    std::size_t size() const { return nodes_.size(); }
    bool empty() const { return nodes_.empty(); }
    iterator begin() const { return nodes_.begin(); }
    iterator end() const { return nodes_.end(); }
    iterator lower_bound(const K& key) const { return nodes_.lower_bound(key); }
    iterator upper_bound(const K& key) const { return nodes_.upper_bound(key); }
    tdb_range<iterator> equal_range(const K& key) const {
        return {lower_bound(key), upper_bound(key)};
    }

    /// The row of the key, or null.
    const value_type* find(const K& key) const {
        if (is_past_last(key)) return nullptr;
        const auto found = nodes_.find(key);
        return found == nodes_.end() ? nullptr : &*found;
    }

    /// The index with this tag; that of `tdb::key` is the storage itself.
    template <class Tag>
    requires has_index<Tag>
    const auto& index() const {
        if constexpr (std::same_as<Tag, tdb::key>) {
            return *this;
        } else {
            return std::get<slot_of<Tag>()>(indexes_);
        }
    }

    /// Rises with each insertion, so it tells the order of rows in an index without a walk. `row`
    /// must be the stored one, not a copy.
    static std::uint64_t serial_of(const value_type& row) {
        return static_cast<const node&>(row).serial;
    }

    /// True when values must be unique and the row of another key has this one.
    bool is_taken(const K& key, const V& value) const {
        if constexpr (has_index<tdb::unique_data>) {
            const value_type* holder = index<tdb::data>().find(value);
            return holder && holder->key != key;
        } else {
            return false;
        }
    }

    /// False when the key is present or the value is taken.
    bool insert(const K& key, const V& value) {
        if (is_taken(key, value)) return false;
        const std::size_t size_before = size();
        const auto position = nodes_.insert(nodes_.end(), node{{key, value}, {}, next_serial_++});
        if (size() == size_before) return false;
        for_each_index([&](auto& index) { index.link(unlocked(*position)); });
        return true;
    }

    /// False when the key is absent or the value is taken.
    bool replace_value(const K& key, const V& value) {
        const auto position = nodes_.find(key);
        if (position == nodes_.end() || is_taken(key, value)) return false;
        node& changed = unlocked(*position);
        if constexpr (has_index<tdb::data>) {
            if (changed.value == value) return true;
            auto& by_value = std::get<slot_of<tdb::data>()>(indexes_);
            by_value.unlink(changed);
            changed.value = value;
            by_value.link(changed);
        } else {
            changed.value = value;
        }
        return true;
    }

    /// False when the key is absent.
    bool erase(const K& key) {
        const auto position = nodes_.find(key);
        if (position == nodes_.end()) return false;
        for_each_index([&](auto& index) { index.unlink(unlocked(*position)); });
        nodes_.erase(position);
        return true;
    }

    void clear() {
        indexes_ = {};
        nodes_.clear();
    }

private:
    template <std::size_t... Slots>
    static auto make_indexes(std::index_sequence<Slots...>)
        -> std::tuple<tdb_index<node, Tags, Slots>...>;

    template <class Tag>
    static constexpr std::size_t slot_of() {
        constexpr bool matches[] = {std::derived_from<Tags, Tag>...};
        std::size_t slot = 0;
        while (!matches[slot]) ++slot;
        return slot;
    }

    /// The set guards whole elements, though only the key decides their place.
    static node& unlocked(const node& stored) { return const_cast<node&>(stored); }

    /// Rows mostly arrive in key order, and then need no search.
    bool is_past_last(const K& key) const { return empty() || nodes_.rbegin()->key < key; }

    void for_each_index(const auto& action) {
        std::apply([&](auto&... indexes) { (action(indexes), ...); }, indexes_);
    }

    node_set nodes_;
    std::uint64_t next_serial_ = 0;
    decltype(make_indexes(std::index_sequence_for<Tags...>())) indexes_;
};
