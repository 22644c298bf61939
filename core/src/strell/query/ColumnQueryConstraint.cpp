#include "quarnel/strell/query/ColumnQueryConstraint.h"

#include <array>

#include "core/src/strell/query/Comparisons.h"
#include "core/src/strell/query/SqlText.h"

namespace quarnel::strell {

void ColumnQueryConstraint::setComparisonColumnName(const std::string& columnName, TypeEnum type) {
    _comparisonColumnName = columnName;
    _type = type;
}

bool ColumnQueryConstraint::getSQL(std::string& sql) const {
    constexpr std::array kSymbols = {"=", "<", "<=", ">", ">="};
    return _type < kSymbols.size() && isPlainIdentifier(_comparisonColumnName) &&
           write(sql, getColumnName(), {{kSymbols[_type], _comparisonColumnName}});
}

}  // namespace quarnel::strell
