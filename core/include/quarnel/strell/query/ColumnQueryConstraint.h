#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/strell/query/QueryConstraint.h"

namespace quarnel::strell {

/// Compares a column with another one.
class QUARNEL_API ColumnQueryConstraint : public QueryConstraint {
public:
    enum TypeEnum : unsigned int {
        EQUAL = 0,
        LESS = 1,
        LESS_OR_EQUAL = 2,
        GREATER = 3,
        GREATER_OR_EQUAL = 4
    };

    explicit ColumnQueryConstraint(const std::string& columnName) : QueryConstraint(columnName) {}

    void setComparisonColumnName(const std::string& columnName, TypeEnum type);

    bool getSQL(std::string& sql) const override;

private:
    std::string _comparisonColumnName;
    TypeEnum _type = EQUAL;
};

}  // namespace quarnel::strell
