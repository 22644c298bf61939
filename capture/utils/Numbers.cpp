#include "capture/utils/Numbers.h"

#include <clocale>
#include <cstdlib>
#include <limits>
#include <string_view>
#include <utility>

namespace {

locale_t ClassicLocale() {
    static const locale_t classic = newlocale(LC_ALL_MASK, "C", nullptr);
    return classic;
}

template <class Real>
bool ParseSpecial(std::string_view text, Real& value) {
    constexpr Real kInfinity = std::numeric_limits<Real>::infinity();
    constexpr Real kNaN = std::numeric_limits<Real>::quiet_NaN();
    constexpr std::pair<std::string_view, Real> kSpellings[] = {
        {"1.#INF", kInfinity}, {"-1.#INF", -kInfinity}, {"1.#IND", -kNaN},
        {"-1.#IND", -kNaN},    {"1.#QNAN", kNaN},       {"-1.#QNAN", -kNaN},
    };
    while (text.ends_with('0')) text.remove_suffix(1);
    for (const auto& [spelling, special] : kSpellings) {
        if (text != spelling) continue;
        value = special;
        return true;
    }
    return false;
}

template <class Real, class Convert>
bool Parse(const std::string& text, Real& value, Convert convert) {
    // The C library would also take "inf", "nan" and hexadecimal numbers.
    if (text.find_first_not_of("0123456789+-.eE \t\n\v\f\r") != std::string::npos) {
        return ParseSpecial(text, value);
    }
    char* end = nullptr;
    const Real parsed = convert(text.c_str(), &end, ClassicLocale());
    if (text.empty() || end != text.c_str() + text.size()) return false;
    value = parsed;
    return true;
}

}  // namespace

bool StringToDouble(const std::string& text, double& value) {
    return Parse(text, value, strtod_l);
}

bool StringToFloat(const std::string& text, float& value) {
    return Parse(text, value, strtof_l);
}
