#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <iterator>
#include <map>
#include <tuple>
#include <type_traits>

#include "capture/tables/tdb_columns.h"

template <class K, class V>
struct tdb_row {
    K key;
    V value;

    /// The parts of a key that is a pair or a triple.
    const auto& first() const { return std::get<0>(key); }
    const auto& second() const { return std::get<1>(key); }
    const auto& third() const { return std::get<2>(key); }
};

/// A tag names an index and, called on a row, selects the field by which that index sorts.
namespace tdb {

struct key {
    const auto& operator()(const auto& row) const { return row.key; }
};
struct first {
    const auto& operator()(const auto& row) const { return row.first(); }
};
struct second {
    const auto& operator()(const auto& row) const { return row.second(); }
};
struct third {
    const auto& operator()(const auto& row) const { return row.third(); }
};
struct data {
    const auto& operator()(const auto& row) const { return row.value; }
};

/// The index `data`, in a table where no two rows may have the same value.
struct unique_data : data {};

/// Insertion order: all rows are equal to this index, and equal rows keep their order.
struct order {
    zelm::dummy operator()(const auto&) const { return {}; }
};

}  // namespace tdb

/// Two iterators, for a range-based `for` or a structured binding.
template <class Iterator>
struct tdb_range {
    Iterator first;
    Iterator second;

    Iterator begin() const { return first; }
    Iterator end() const { return second; }
    bool empty() const { return first == second; }
};

/// A stored row with its neighbours in each secondary index.
template <class K, class V, std::size_t IndexCount>
struct tdb_node : tdb_row<K, V> {
    using row = tdb_row<K, V>;

    struct link {
        tdb_node* previous;
        tdb_node* next;
    };
    std::array<link, IndexCount> links;
    std::uint64_t serial;
};

/// A secondary index: rows by ascending field, those with equal fields in insertion order.
///
/// Millions of rows share a few thousand points or images. So the rows form a linked list, and the
/// search tree holds only the first row of each field value: upkeep does not grow with the table.
/// Lookups take anything that compares with the field. Iterators last until their row is erased.
template <class Node, class Tag, std::size_t Slot>
class tdb_index {
public:
    using row = typename Node::row;
    using field = std::remove_cvref_t<std::invoke_result_t<Tag, const row&>>;

    class iterator {
    public:
        using iterator_category = std::forward_iterator_tag;
        using value_type = row;
        using difference_type = std::ptrdiff_t;
        using pointer = const row*;
        using reference = const row&;

        iterator() = default;
        explicit iterator(const Node* node) : node_(node) {}

        reference operator*() const { return *node_; }
        pointer operator->() const { return node_; }
        iterator& operator++() { return *this = iterator(node_->links[Slot].next); }
        iterator operator++(int) { return std::exchange(*this, std::next(*this)); }
        bool operator==(const iterator&) const = default;

    private:
        const Node* node_ = nullptr;
    };

    iterator begin() const { return iterator(head(heads_.begin())); }
    iterator end() const { return {}; }

    iterator lower_bound(const auto& value) const {
        return iterator(head(heads_.lower_bound(value)));
    }
    iterator upper_bound(const auto& value) const {
        return iterator(head(heads_.upper_bound(value)));
    }
    tdb_range<iterator> equal_range(const auto& value) const {
        return {lower_bound(value), upper_bound(value)};
    }

    /// The first row with this field, or null.
    const row* find(const auto& value) const { return head(heads_.find(value)); }

private:
    template <class, class, class...>
    friend class tdb_rows;

    using head_map = std::map<field, Node*, std::less<>>;

    Node* head(typename head_map::const_iterator group) const {
        return group == heads_.end() ? nullptr : group->second;
    }

    void link(Node& node) {
        const auto group = heads_.try_emplace(Tag{}(node), &node).first;
        Node* const next = head(std::next(group));
        Node*& before_next = next ? next->links[Slot].previous : last_;
        node.links[Slot] = {before_next, next};
        if (before_next) before_next->links[Slot].next = &node;
        before_next = &node;
    }

    void unlink(Node& node) {
        const auto [previous, next] = node.links[Slot];
        if (previous) previous->links[Slot].next = next;
        (next ? next->links[Slot].previous : last_) = previous;

        const auto& value = Tag{}(node);
        if (previous && Tag{}(*previous) == value) return;
        if (next && Tag{}(*next) == value) {
            heads_.find(value)->second = next;
        } else {
            heads_.erase(value);
        }
    }

    head_map heads_;
    Node* last_ = nullptr;
};
