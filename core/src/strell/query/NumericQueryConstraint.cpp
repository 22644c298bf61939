#include "quarnel/strell/query/NumericQueryConstraint.h"

#include "core/src/strell/query/Comparisons.h"

namespace quarnel::strell {

void NumericQueryConstraint::setComparison(Number value, bool equal) {
    _value = value;
    _equal = equal;
    _lower.reset();
    _upper.reset();
}

void NumericQueryConstraint::setBound(std::optional<Bound>& bound, std::optional<Bound>& opposite,
                                      Bound value) {
    bound = value;
    if (!opposite || opposite->value.index() == bound->value.index()) return;
    for (Number* number : {&bound->value, &opposite->value}) {
        *number = std::visit([](auto n) { return static_cast<double>(n); }, *number);
    }
}

bool NumericQueryConstraint::getSQL(std::string& sql) const {
    std::vector<Comparison> all;
    if (_lower) all.push_back({above(_lower->inclusive), literal(_lower->value)});
    if (_upper) all.push_back({below(_upper->inclusive), literal(_upper->value)});
    if (all.empty()) all.push_back({_equal ? "=" : "<>", literal(_value)});
    return write(sql, getColumnName(), all);
}

}  // namespace quarnel::strell
