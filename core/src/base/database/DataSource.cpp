/*
 * Gives data sources a default execute() that refuses with STATEMENT_ERROR, a timestamp literal in
 * single quotes, and the release of result sets.
 */
#include "quarnel/base/DataSource.h"

#include <utility>

namespace quarnel {

ResultSet::~ResultSet() = default;

DataSource::~DataSource() = default;

ResultSet* DataSource::execute(ErrorEnum& error, unsigned int, const std::string&,
                               const std::vector<Value>&) {
    error = STATEMENT_ERROR;
    return nullptr;
}

std::string DataSource::format(const Timestamp& timestamp) const {
    return '\'' + timestamp.getISO8601String(true, false) + '\'';
}

bool DataSource::deallocate(ResultSet*& resultSet) {
    if (!resultSet) return false;
    // Nulls the caller's pointer, so a second call returns false instead of deleting twice.
    delete std::exchange(resultSet, nullptr);
    return true;
}

}  // namespace quarnel
