#pragma once

#include <optional>
#include <string>
#include <variant>

#include "quarnel/Export.h"
#include "quarnel/strell/query/QueryConstraint.h"

namespace quarnel::strell {

/// Compares a column with a number; at first, for equality with 0. A lower and an upper bound
/// make a range; any other setting replaces what was set before.
///
/// Floating values must be finite. A range with one floating bound is floating.
class QUARNEL_API NumericQueryConstraint : public QueryConstraint {
public:
    explicit NumericQueryConstraint(const std::string& columnName) : QueryConstraint(columnName) {}

    void setEquality(int value) { setEquality(static_cast<long long>(value)); }
    void setEquality(long long value) { setComparison(value, true); }
    void setEquality(double value) { setComparison(value, true); }

    void setInequality(int value) { setInequality(static_cast<long long>(value)); }
    void setInequality(long long value) { setComparison(value, false); }
    void setInequality(double value) { setComparison(value, false); }

    void setLowerBound(int value, bool inclusive) {
        setLowerBound(static_cast<long long>(value), inclusive);
    }
    void setLowerBound(long long value, bool inclusive) {
        setBound(_lower, _upper, {value, inclusive});
    }
    void setLowerBound(double value, bool inclusive) {
        setBound(_lower, _upper, {value, inclusive});
    }

    void setUpperBound(int value, bool inclusive) {
        setUpperBound(static_cast<long long>(value), inclusive);
    }
    void setUpperBound(long long value, bool inclusive) {
        setBound(_upper, _lower, {value, inclusive});
    }
    void setUpperBound(double value, bool inclusive) {
        setBound(_upper, _lower, {value, inclusive});
    }

    bool getSQL(std::string& sql) const override;

private:
    using Number = std::variant<long long, double>;
    struct Bound {
        Number value;
        bool inclusive;
    };

    void setComparison(Number value, bool equal);
    static void setBound(std::optional<Bound>& bound, std::optional<Bound>& opposite, Bound value);

    Number _value;  ///< Counts while there is no bound.
    bool _equal = true;
    std::optional<Bound> _lower;
    std::optional<Bound> _upper;
};

}  // namespace quarnel::strell
