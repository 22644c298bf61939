#pragma once

#include <functional>
#include <list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "quarnel/base/DataSource.h"

namespace quarnel::strell {

/// A statement that is safe to run: none of its text is a client's literal.
struct BoundQuery {
    std::string sql;
    std::vector<DataSource::Value> values;
    std::size_t columnCount = 0;  ///< Of the result.
    bool isOrdered = false;

    /// The same by the columns of the result, unless the statement has an order of its own.
    BoundQuery ordered() const;
};

/// What a query may read.
struct QueryScope {
    DataSource::DBMSTypeEnum dbms;
    std::list<std::string> tables;
    /// Given plain identifiers, and asked once for each pair.
    std::function<bool(const std::string& table, const std::string& column)> hasColumn;
    /// Whether a time must be bound as one to compare with "table.column".
    std::function<bool(const std::string& column)> holdsTimes;
};

/// Parses text of the one shape that `QueryStatement` writes, and writes it anew, with each literal
/// as a bound value and each column behind the name of its table, where it cannot be taken for a
/// keyword. Nothing for any other text, or for a name that is no column of its tables.
std::optional<BoundQuery> bindQuery(std::string_view text, const QueryScope& scope);

}  // namespace quarnel::strell
