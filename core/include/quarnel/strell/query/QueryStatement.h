#pragma once

#include <list>
#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/strell/query/QueryConstraintGroup.h"
#include "quarnel/strell/query/QueryResult.h"

namespace quarnel::strell {

/// Describes a search of the server's database, and writes it as one SELECT statement.
class QUARNEL_API QueryStatement {
public:
    struct DataColumnStruct {
        std::string name;
        QueryResult::DataTypeEnum type;
    };

    void setDistinct(bool distinct) { _distinct = distinct; }

    void clearTableNames() { _tables.clear(); }
    void addTableName(const std::string& name) { _tables.push_back(name); }

    /// Makes each result point into an archive, and orders the results by these two columns.
    /// False, with nothing changed, when a name is empty.
    bool setColumnNames(const std::string& archiveIDColumn, const std::string& offsetColumn);
    void clearColumnNames() { _archiveColumns.clear(); }
    bool usesColumnNames() const { return !_archiveColumns.empty(); }

    /// Borrowed; null removes the condition.
    void setConstraintGroup(const QueryConstraintGroup* group) { _condition = group; }

    void clearDataColumns() { _dataColumns.clear(); }
    void addDataColumn(const std::string& name, QueryResult::DataTypeEnum type) {
        _dataColumns.push_back({name, type});
    }
    void getDataColumns(std::list<DataColumnStruct>& columns) const { columns = _dataColumns; }

    void clearGroupByColumns() { _groupByColumns.clear(); }
    void addGroupByColumn(const std::string& name) { _groupByColumns.push_back(name); }

    /// False without a table or a column, for a name that is no plain identifier, and when the
    /// condition fails.
    bool getSQL(std::string& sql) const;

private:
    bool _distinct = false;
    std::vector<std::string> _tables;
    std::vector<std::string> _archiveColumns;  ///< The ID's and the offset's, or none.
    std::list<DataColumnStruct> _dataColumns;
    std::vector<std::string> _groupByColumns;
    const QueryConstraintGroup* _condition = nullptr;
};

}  // namespace quarnel::strell
