#pragma once

#include <string>

#include "quarnel/Export.h"

namespace quarnel::strell {

/// A condition on one column. Names must be plain identifiers, which dots may join.
class QUARNEL_API QueryConstraint {
public:
    QueryConstraint() = default;
    explicit QueryConstraint(const std::string& columnName) : _columnName(columnName) {}
    QueryConstraint(const QueryConstraint&) = default;
    QueryConstraint& operator=(const QueryConstraint&) = default;
    virtual ~QueryConstraint() = default;

    std::string getColumnName() const { return _columnName; }
    void setColumnName(const std::string& columnName) { _columnName = columnName; }

    /// False for a name that is no identifier and for a value that is unset or has no literal.
    virtual bool getSQL(std::string& sql) const;

private:
    std::string _columnName;
};

}  // namespace quarnel::strell
