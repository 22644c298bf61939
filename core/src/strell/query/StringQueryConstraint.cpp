#include "quarnel/strell/query/StringQueryConstraint.h"

#include "core/src/strell/query/Comparisons.h"

namespace quarnel::strell {

void StringQueryConstraint::setString(const std::string& value, bool exact) {
    _value = value;
    _exact = exact;
}

bool StringQueryConstraint::getSQL(std::string& sql) const {
    return write(sql, getColumnName(),
                 {_exact ? Comparison{"=", literal(_value)}
                         : Comparison{" LIKE ", literal('%' + _value + '%')}});
}

}  // namespace quarnel::strell
