#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/strell/query/QueryConstraint.h"

namespace quarnel::strell {

/// Compares a column with a text.
class QUARNEL_API StringQueryConstraint : public QueryConstraint {
public:
    explicit StringQueryConstraint(const std::string& columnName) : QueryConstraint(columnName) {}

    /// Unless `exact`, the text may stand anywhere in the column and in either case, and "%" and
    /// "_" are wildcards.
    void setString(const std::string& value, bool exact);

    bool getSQL(std::string& sql) const override;

private:
    std::string _value;
    bool _exact = false;
};

}  // namespace quarnel::strell
