/*
 * Converts numbers to and from the text of expressions, with separate spellings for infinities and
 * NaN, which to_chars would write as words.
 */
#include "capture/subject/expression/NumberText.h"

#include <charconv>
#include <cmath>
#include <limits>

#include "capture/utils/Numbers.h"

namespace CorePandrelTypesUtils {

std::string WriteNumber(double i_Value, int i_SignificantDigits) {
    if (std::isnan(i_Value)) return "1.#IND";
    if (std::isinf(i_Value)) return i_Value > 0 ? "1.#INF" : "-1.#INF";

    // Room for two signs, the point, the e and three exponent digits: -1.5e-300 with 2 digits
    // takes 9 of 10 characters.
    constexpr int kSignPointAndExponent = 8;
    std::string text(i_SignificantDigits + kSignPointAndExponent, '\0');
    const auto written = std::to_chars(text.data(), text.data() + text.size(), i_Value,
                                       std::chars_format::general, i_SignificantDigits);
    text.resize(written.ptr - text.data());
    return text;
}

double ReadNumber(const std::string& i_rText) {
    double value = 0;
    if (StringToDouble(i_rText, value)) return value;

    // from_chars serves only to find where the leading number ends, and its value is dropped:
    // "1.2.3" is cut to "1.2".
    double ignored;
    const char* begin = i_rText.data();
    const char* end = std::from_chars(begin, begin + i_rText.size(), ignored).ptr;
    return StringToDouble(std::string(begin, end), value) ? value : 0;
}

std::string ToExpressionText(double i_Value) {
    // 17 significant digits tell any two doubles apart; 0.1 becomes 0.10000000000000001.
    return WriteNumber(i_Value, std::numeric_limits<double>::max_digits10);
}

std::vector<std::string> StateToExpressionTexts(const std::vector<double>& i_rState) {
    std::vector<std::string> texts(i_rState.size());
    std::ranges::transform(i_rState, texts.begin(), ToExpressionText);
    return texts;
}

}  // namespace CorePandrelTypesUtils
