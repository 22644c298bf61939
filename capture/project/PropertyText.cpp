/*
 * Turns property values into text and back: reading picks a branch by type at compile time, and
 * text that does not fit the type gives an empty optional.
 */
#include "capture/project/PropertyText.h"

#include <charconv>
#include <cmath>
#include <iterator>
#include <type_traits>

#include "libs/text/Number.h"

namespace Fenra {
namespace {

template <class T>
std::optional<T> ReadNumber(std::string_view text) {
    if (const auto number = quarnel::parseNumber<T>(text)) return number;
    if constexpr (std::is_same_v<T, float> || std::is_same_v<T, double>) {
        // A number that is merely too small rounds to zero.
        const auto wide = ReadNumber<long double>(text);
        // For a float, 1e-50 becomes 0 here, while 1e50 is not below 1 and stays a failure.
        if (wide && std::abs(*wide) < 1) return static_cast<T>(*wide);
    }
    return std::nullopt;
}

}  // namespace

std::string DoubleToPropertyText(double value) {
    char text[32];
    // At most 24 characters result (sign, 17 digits, point, e-308), so the buffer cannot run out
    // and the error code is not checked.
    return {text, std::to_chars(text, std::end(text), value, std::chars_format::general, 17).ptr};
}

template <class T>
std::optional<T> ReadPropertyText(std::string_view text) {
    if constexpr (std::is_same_v<T, std::string>) {
        return std::string(text);
    } else if constexpr (std::is_same_v<T, bool>) {
        const int number = ReadNumber<int>(text).value_or(-1);
        if (number != 0 && number != 1) return std::nullopt;
        return number == 1;
    } else {
        return ReadNumber<T>(text);
    }
}

// The body is visible only here, so another type needs its own line to link.
template std::optional<bool> ReadPropertyText(std::string_view);
template std::optional<int> ReadPropertyText(std::string_view);
template std::optional<unsigned> ReadPropertyText(std::string_view);
template std::optional<std::uint64_t> ReadPropertyText(std::string_view);
template std::optional<float> ReadPropertyText(std::string_view);
template std::optional<double> ReadPropertyText(std::string_view);
template std::optional<std::string> ReadPropertyText(std::string_view);

}  // namespace Fenra
