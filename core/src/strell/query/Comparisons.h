#pragma once

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "core/src/strell/query/SqlText.h"
#include "quarnel/strell/query/DateTimeQueryConstraint.h"

namespace quarnel::strell {

/// An operator and what stands to its right, which is missing when it cannot be written.
struct Comparison {
    const char* symbol;
    std::optional<std::string> operand;
};

/// Several terms get parentheses around them all. SQLite refuses a chain of 1,000 operators, so
/// very many terms are first combined in stretches.
inline std::string combine(const std::vector<std::string>& terms, std::string_view separator) {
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

inline bool write(std::string& sql, const std::string& column, const std::vector<Comparison>& all) {
    if (!isPlainIdentifier(column)) return false;
    std::vector<std::string> terms;
    for (const auto& [symbol, operand] : all) {
        if (!operand) return false;
        terms.push_back('(' + column + symbol + *operand + ')');
    }
    sql = combine(terms, " AND ");
    return true;
}

inline const char* above(bool inclusive) {
    return inclusive ? ">=" : ">";
}

inline const char* below(bool inclusive) {
    return inclusive ? "<=" : "<";
}

inline std::optional<std::string> literal(const std::variant<long long, double>& number) {
    if (const auto* integer = std::get_if<long long>(&number)) return std::to_string(*integer);

    const double value = std::get<double>(number);
    if (!std::isfinite(value)) return std::nullopt;
    std::array<char, 32> text;
    const auto end = std::to_chars(text.begin(), text.end(), value);
    return std::string(text.begin(), end.ptr);
}

inline std::optional<std::string> literal(const std::string& text) {
    // A zero byte would end the statement inside the quotes.
    if (text.find('\0') != std::string::npos) return std::nullopt;
    std::string quoted = "'";
    for (const char c : text) quoted.append(c == '\'' ? 2 : 1, c);
    return quoted + '\'';
}

inline std::optional<std::string> literal(const Timestamp& time,
                                          DateTimeQueryConstraint::FormatEnum format) {
    if (time == Timestamp(0, 0, 0, 0, 0, 0, 0)) return std::nullopt;
    return format == DateTimeQueryConstraint::ISO8601_FORMAT ? '\'' + time.getISO8601String() + '\''
                                                             : "{ts '" + time.getString() + "'}";
}

}  // namespace quarnel::strell
