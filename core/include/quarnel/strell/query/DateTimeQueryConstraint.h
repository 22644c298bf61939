#pragma once

#include <optional>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/Timestamp.h"
#include "quarnel/strell/query/QueryConstraint.h"

namespace quarnel::strell {

/// Compares a column with a time, to the second. A lower and an upper bound make a range; any
/// other setting replaces what was set before. The first instant of year 0 counts as unset.
class QUARNEL_API DateTimeQueryConstraint : public QueryConstraint {
public:
    enum FormatEnum : unsigned int {
        ISO8601_FORMAT = 0,  ///< '2013-03-05T07:08:09'
        ODBC_FORMAT = 1      ///< {ts '2013-03-05 07:08:09'}
    };

    explicit DateTimeQueryConstraint(const std::string& columnName) : QueryConstraint(columnName) {}

    void setFormat(FormatEnum format) { _format = format; }
    void setEquality(const Timestamp& value);
    void setLowerBound(const Timestamp& value, bool inclusive) { _lower = {value, inclusive}; }
    void setUpperBound(const Timestamp& value, bool inclusive) { _upper = {value, inclusive}; }

    bool getSQL(std::string& sql) const override;

private:
    struct Bound {
        Timestamp value;
        bool inclusive;
    };

    FormatEnum _format = ISO8601_FORMAT;
    Timestamp _value{0, 0, 0, 0, 0, 0, 0};  ///< Counts while there is no bound.
    std::optional<Bound> _lower;
    std::optional<Bound> _upper;
};

}  // namespace quarnel::strell
