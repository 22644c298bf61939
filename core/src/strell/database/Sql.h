#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "quarnel/base/DataSource.h"
#include "quarnel/strell/protocol/AnnotationAction.h"
#include "quarnel/strell/protocol/ArchiveID.h"

namespace quarnel::strell {

// What the tables of the store have in common.

using Values = std::vector<DataSource::Value>;

/// A result that goes back to its data source by itself; null after a failure.
struct RowsDeleter {
    DataSource* dataSource = nullptr;
    void operator()(ResultSet* rows) const { dataSource->deallocate(rows); }
};
using Rows = std::unique_ptr<ResultSet, RowsDeleter>;

/// Every database takes as many rows in one statement.
inline constexpr std::ptrdiff_t kPortion = 400;

/// Runs a statement once.
Rows run(DataSource& dataSource, unsigned int connectionNumber, const std::string& sql,
         const Values& values);

/// Visits the rows while `visit` is true. False unless that was all of them.
template <class Visit>
bool forEachRow(ResultSet& rows, Visit visit) {
    unsigned int visited = 0;
    for (bool onRow = !rows.isEmpty(); onRow; onRow = rows.fetchNext(), ++visited) {
        if (!visit(rows)) return false;
    }
    return visited >= rows.getNumberOfRows();
}

/// Each takes SQL NULL as zero or empty; an integer column may have 32 or 64 bits.
bool readValue(const ResultSet& row, unsigned int column, long long& value);
bool readValue(const ResultSet& row, unsigned int column, std::string& value);

/// Reads the columns from the first on.
template <class... Fields>
bool readValues(const ResultSet& row, Fields&... fields) {
    unsigned int column = 0;
    return (readValue(row, column++, fields) && ...);
}

DataSource::Value toValue(const ArchiveID& id);
/// An unsigned value is stored with the same 32 bits in a signed column.
inline DataSource::Value toValue(unsigned int value) {
    return 0LL + static_cast<int>(value);
}
inline DataSource::Value toValue(int value) {
    return 0LL + value;
}
inline DataSource::Value toValue(unsigned long long offset) {
    return static_cast<long long>(offset);
}

inline Values operator+(Values first, const Values& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

/// The column OFFSET, whose name PostgreSQL reserves.
std::string offsetColumn(DataSource& dataSource);

/// A WHERE clause, and its values.
struct Condition {
    std::string sql;
    Values values;
};
/// The rows of an annotation at an offset.
Condition whereAnnotation(DataSource& dataSource, const ArchiveID& archiveID,
                          const AnnotationAction& action, unsigned long long offset);
/// The row of an action. Its number is enough, so that a payload is found even if the shifting of
/// the offsets was cut short; `offset` counts only for an action that has none.
Condition whereAction(DataSource& dataSource, const ArchiveID& archiveID,
                      const AnnotationAction& action, unsigned long long offset);

using Execute = std::function<Rows(const std::string& sql, const Values& values)>;

/// Gives a table the column ACTION_NUMBER, 0 in each row, and an index with it. True when it lacked
/// the column and has it now.
bool addActionNumbers(const Execute& execute, const std::string& table);

/// Deletes an archive's rows by their action numbers, many at a time.
bool removeRows(const Execute& execute, const std::string& table, const ArchiveID& archiveID,
                const std::vector<unsigned int>& numbers);

/// Moves an archive's rows back, but not below 0; the values are those of `shiftValues`.
std::string shiftStatement(DataSource& dataSource, const std::string& table);
Values shiftValues(const ArchiveID& archiveID, unsigned long long amount);

}  // namespace quarnel::strell
