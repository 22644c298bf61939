#include "quarnel/strell/query/DateTimeQueryConstraint.h"

#include "core/src/strell/query/Comparisons.h"

namespace quarnel::strell {

void DateTimeQueryConstraint::setEquality(const Timestamp& value) {
    _value = value;
    _lower.reset();
    _upper.reset();
}

bool DateTimeQueryConstraint::getSQL(std::string& sql) const {
    std::vector<Comparison> all;
    if (_upper) all.push_back({below(_upper->inclusive), literal(_upper->value, _format)});
    if (_lower) all.push_back({above(_lower->inclusive), literal(_lower->value, _format)});
    if (all.empty()) all.push_back({"=", literal(_value, _format)});
    return write(sql, getColumnName(), all);
}

}  // namespace quarnel::strell
