#include "quarnel/strell/query/QueryStatement.h"

#include <algorithm>

#include "core/src/strell/query/SqlText.h"

namespace quarnel::strell {

namespace {

bool areIdentifiers(const std::vector<std::string>& names) {
    return std::ranges::all_of(names, isPlainIdentifier);
}

}  // namespace

bool QueryStatement::setColumnNames(const std::string& archiveIDColumn,
                                    const std::string& offsetColumn) {
    if (archiveIDColumn.empty() || offsetColumn.empty()) return false;
    _archiveColumns = {archiveIDColumn, offsetColumn};
    return true;
}

bool QueryStatement::getSQL(std::string& sql) const {
    std::vector<std::string> columns = _archiveColumns;
    for (const DataColumnStruct& column : _dataColumns) columns.push_back(column.name);
    if (_tables.empty() || columns.empty()) return false;
    if (!areIdentifiers(_tables) || !areIdentifiers(columns) || !areIdentifiers(_groupByColumns)) {
        return false;
    }
    std::string condition;
    if (_condition && !_condition->getSQL(condition)) return false;

    sql = _distinct ? "SELECT DISTINCT " : "SELECT ";
    sql += join(columns, ", ") + " FROM " + join(_tables, ", ");
    if (_condition) sql += " WHERE " + condition;
    if (!_groupByColumns.empty()) sql += " GROUP BY " + join(_groupByColumns, ", ");
    if (usesColumnNames()) sql += " ORDER BY " + join(_archiveColumns, ", ") + " ASC";
    return true;
}

}  // namespace quarnel::strell
