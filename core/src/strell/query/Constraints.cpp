#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>

#include "core/src/strell/query/SqlText.h"
#include "quarnel/strell/query/ColumnQueryConstraint.h"
#include "quarnel/strell/query/DateTimeQueryConstraint.h"
#include "quarnel/strell/query/NumericQueryConstraint.h"
#include "quarnel/strell/query/QueryConstraintGroup.h"
#include "quarnel/strell/query/StringQueryConstraint.h"

namespace quarnel::strell {

namespace {

/// An operator and what stands to its right, which is missing when it cannot be written.
struct Comparison {
    const char* symbol;
    std::optional<std::string> operand;
};

/// Several terms get parentheses around them all. SQLite refuses a chain of 1,000 operators, so
/// very many terms are first combined in stretches.
std::string combine(const std::vector<std::string>& terms, std::string_view separator) {
    constexpr std::ptrdiff_t kLongestChain = 200;
    if (terms.size() == 1) return terms.front();
    if (terms.size() <= kLongestChain) return '(' + join(terms, separator) + ')';

    std::vector<std::string> stretches;
    for (auto start = terms.begin(); start != terms.end();) {
        const auto end = start + std::min(kLongestChain, terms.end() - start);
        stretches.push_back(combine(std::vector(start, end), separator));
        start = end;
    }
    return combine(stretches, separator);
}

bool write(std::string& sql, const std::string& column, const std::vector<Comparison>& all) {
    if (!isPlainIdentifier(column)) return false;
    std::vector<std::string> terms;
    for (const auto& [symbol, operand] : all) {
        if (!operand) return false;
        terms.push_back('(' + column + symbol + *operand + ')');
    }
    sql = combine(terms, " AND ");
    return true;
}

const char* above(bool inclusive) {
    return inclusive ? ">=" : ">";
}
const char* below(bool inclusive) {
    return inclusive ? "<=" : "<";
}

std::optional<std::string> literal(const std::variant<long long, double>& number) {
    if (const auto* integer = std::get_if<long long>(&number)) return std::to_string(*integer);

    const double value = std::get<double>(number);
    if (!std::isfinite(value)) return std::nullopt;
    std::array<char, 32> text;
    const auto end = std::to_chars(text.begin(), text.end(), value);
    return std::string(text.begin(), end.ptr);
}

std::optional<std::string> literal(const std::string& text) {
    // A zero byte would end the statement inside the quotes.
    if (text.find('\0') != std::string::npos) return std::nullopt;
    std::string quoted = "'";
    for (const char c : text) quoted.append(c == '\'' ? 2 : 1, c);
    return quoted + '\'';
}

std::optional<std::string> literal(const Timestamp& time,
                                   DateTimeQueryConstraint::FormatEnum format) {
    if (time == Timestamp(0, 0, 0, 0, 0, 0, 0)) return std::nullopt;
    return format == DateTimeQueryConstraint::ISO8601_FORMAT ? '\'' + time.getISO8601String() + '\''
                                                             : "{ts '" + time.getString() + "'}";
}

}  // namespace

bool QueryConstraint::getSQL(std::string&) const {
    return false;
}

void ColumnQueryConstraint::setComparisonColumnName(const std::string& columnName, TypeEnum type) {
    _comparisonColumnName = columnName;
    _type = type;
}

bool ColumnQueryConstraint::getSQL(std::string& sql) const {
    constexpr std::array kSymbols = {"=", "<", "<=", ">", ">="};
    return _type < kSymbols.size() && isPlainIdentifier(_comparisonColumnName) &&
           write(sql, getColumnName(), {{kSymbols[_type], _comparisonColumnName}});
}

void StringQueryConstraint::setString(const std::string& value, bool exact) {
    _value = value;
    _exact = exact;
}

bool StringQueryConstraint::getSQL(std::string& sql) const {
    return write(sql, getColumnName(),
                 {_exact ? Comparison{"=", literal(_value)}
                         : Comparison{" LIKE ", literal('%' + _value + '%')}});
}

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

void QueryConstraintGroup::addConstraint(const QueryConstraint* constraint) {
    if (constraint) _constraints.push_back(constraint);
}

void QueryConstraintGroup::addConstraintGroup(const QueryConstraintGroup* group) {
    if (group) _groups.push_back(group);
}

bool QueryConstraintGroup::getSQL(std::string& sql) const {
    std::vector<const QueryConstraintGroup*> enclosing;
    return getSQL(sql, enclosing);
}

bool QueryConstraintGroup::getSQL(std::string& sql,
                                  std::vector<const QueryConstraintGroup*>& enclosing) const {
    if (std::ranges::find(enclosing, this) != enclosing.end()) return false;

    std::vector<std::string> terms;
    for (const QueryConstraint* constraint : _constraints) {
        if (!constraint->getSQL(terms.emplace_back())) return false;
    }
    enclosing.push_back(this);
    for (const QueryConstraintGroup* group : _groups) {
        if (!group->getSQL(terms.emplace_back(), enclosing)) return false;
    }
    enclosing.pop_back();

    if (terms.empty()) return false;
    sql = combine(terms, _type == AND_GROUP ? " AND " : " OR ");
    return true;
}

}  // namespace quarnel::strell
