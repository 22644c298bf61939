#pragma once

/// Shorthands with which the data manager reads its tables.

#include "capture/tables/tdb_table.h"

namespace Fenra {

/// The value stored under `key`, or null.
template <class Table>
const typename Table::mapped_type* FindValue(const Table& table,
                                             const typename Table::key_type& key) {
    const auto* row = table.rows.find(key);
    return row ? &row->value : nullptr;
}

template <class Table>
typename Table::mapped_type ValueOrDefault(const Table& table,
                                           const typename Table::key_type& key) {
    const auto* value = FindValue(table, key);
    return value ? *value : typename Table::mapped_type{};
}

/// The rows whose field `Tag` equals `id`, in the order in which they were stored.
template <class Tag, class Table, class Id>
auto RowsWith(const Table& table, const Id& id) {
    return table.rows.template index<Tag>().equal_range(id);
}

}  // namespace Fenra
