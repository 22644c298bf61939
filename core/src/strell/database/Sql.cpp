#include "core/src/strell/database/Sql.h"

#include <algorithm>

#include "core/src/strell/query/SqlText.h"

namespace quarnel::strell {

Rows run(DataSource& dataSource, unsigned int connectionNumber, const std::string& sql,
         const Values& values) {
    DataSource::ErrorEnum error{};
    return {dataSource.execute(error, connectionNumber, sql, values), {&dataSource}};
}

bool readValue(const ResultSet& row, unsigned int column, long long& value) {
    bool isNull = false;
    if (row.getBigInt(value, isNull, column)) return true;
    int narrow = 0;
    if (!row.getInt(narrow, isNull, column)) return false;
    value = narrow;
    return true;
}

bool readValue(const ResultSet& row, unsigned int column, std::string& value) {
    bool isNull = false;
    return row.getString(value, isNull, column);
}

DataSource::Value toValue(const ArchiveID& id) {
    if (unsigned int number = 0; id.get(number)) return static_cast<long long>(number);
    return id.toString();
}

std::string offsetColumn(DataSource& dataSource) {
    return dataSource.getDBMSType() == DataSource::POSTGRESQL ? "\"offset\"" : "OFFSET";
}

Condition whereAnnotation(DataSource& dataSource, const ArchiveID& archiveID,
                          const AnnotationAction& action, unsigned long long offset) {
    return {" WHERE ARCHIVE_ID = ? AND " + offsetColumn(dataSource) + " = ? AND ANNOTATION_ID = ?",
            {toValue(archiveID), toValue(offset), toValue(action.getAnnotation()->getID())}};
}

Condition whereAction(DataSource& dataSource, const ArchiveID& archiveID,
                      const AnnotationAction& action, unsigned long long offset) {
    Condition condition{" WHERE ARCHIVE_ID = ? AND ANNOTATION_ID = ?",
                        {toValue(archiveID), toValue(action.getAnnotation()->getID())}};
    if (action.getNumber() == 0) condition = whereAnnotation(dataSource, archiveID, action, offset);
    condition.sql += " AND ACTION_NUMBER = ?";
    condition.values.push_back(toValue(action.getNumber()));
    return condition;
}

bool addActionNumbers(const Execute& execute, const std::string& table) {
    if (execute("SELECT ACTION_NUMBER FROM " + table + " WHERE 1 = 0", {}) ||
        !execute("ALTER TABLE " + table + " ADD COLUMN ACTION_NUMBER INTEGER NOT NULL DEFAULT 0",
                 {})) {
        return false;
    }
    // An index lies in its table's schema, and its name has none.
    execute("CREATE INDEX " + table.substr(table.rfind('.') + 1) + "ByAnnotation ON " + table +
                " (ARCHIVE_ID, ANNOTATION_ID, ACTION_NUMBER)",
            {});
    return true;
}

bool removeRows(const Execute& execute, const std::string& table, const ArchiveID& archiveID,
                const std::vector<unsigned int>& numbers) {
    for (auto begin = numbers.begin(); begin != numbers.end();) {
        const auto end = begin + std::min(kPortion, numbers.end() - begin);
        std::vector<std::string> portion;
        for (; begin != end; ++begin) portion.push_back(std::to_string(static_cast<int>(*begin)));
        if (!execute("DELETE FROM " + table + " WHERE ARCHIVE_ID = ? AND ACTION_NUMBER IN (" +
                         join(portion, ", ") + ')',
                     {toValue(archiveID)})) {
            return false;
        }
    }
    return true;
}

std::string shiftStatement(DataSource& dataSource, const std::string& table) {
    const std::string offset = offsetColumn(dataSource);
    return "UPDATE " + table + " SET " + offset + " = CASE WHEN " + offset + " > ? THEN " + offset +
           " - ? ELSE 0 END WHERE ARCHIVE_ID = ? AND " + offset + " > 0";
}

Values shiftValues(const ArchiveID& archiveID, unsigned long long amount) {
    return {toValue(amount), toValue(amount), toValue(archiveID)};
}

}  // namespace quarnel::strell
