#pragma once

#include <algorithm>
#include <array>
#include <string>
#include <vector>

// Numbers as the expression language spells them.
namespace CorePandrelTypesUtils {

/// As "%.*g", except that infinities and NaN become "1.#INF", "-1.#INF" and "1.#IND".
std::string WriteNumber(double i_Value, int i_SignificantDigits);

/// The value of the longest beginning of the text that is a number; 0 when none is.
double ReadNumber(const std::string& i_rText);

/// An expression that evaluates to exactly this number.
std::string ToExpressionText(double i_Value);

std::vector<std::string> StateToExpressionTexts(const std::vector<double>& i_rState);

template <std::size_t Count>
std::array<std::string, Count> ToExpressionTexts(const std::array<double, Count>& i_rValues) {
    std::array<std::string, Count> texts;
    std::ranges::transform(i_rValues, texts.begin(), ToExpressionText);
    return texts;
}

}  // namespace CorePandrelTypesUtils
