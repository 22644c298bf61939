#include "core/src/protocols/text/Text.h"

#include <cmath>

#include "libs/text/Number.h"
#include "quarnel/base/StringUtilities.h"

namespace quarnel::protocols::text {

std::string_view trim(std::string_view text) {
    const std::size_t first = text.find_first_not_of(StringUtilities::WHITE_SPACE);
    if (first == std::string_view::npos) return {};
    return text.substr(first, text.find_last_not_of(StringUtilities::WHITE_SPACE) + 1 - first);
}

Halves cut(std::string_view text, char separator) {
    const std::size_t place = text.find(separator);
    if (place == std::string_view::npos) return {text, {}, false};
    return {text.substr(0, place), text.substr(place + 1), true};
}

std::vector<std::string_view> split(std::string_view text, char separator) {
    std::vector<std::string_view> pieces;
    for (Halves halves{{}, text, true}; halves.found;) {
        halves = cut(halves.after, separator);
        pieces.push_back(trim(halves.before));
    }
    return pieces;
}

bool isSameName(std::string_view one, std::string_view other) {
    return StringUtilities::toLowercase(std::string(one)) ==
           StringUtilities::toLowercase(std::string(other));
}

std::optional<std::string_view> findParameter(std::string_view list, std::string_view name) {
    for (const std::string_view parameter : split(list, ';')) {
        const auto [key, value, found] = cut(parameter, '=');
        if (found && isSameName(key, name)) return value;
    }
    return std::nullopt;
}

double toDouble(std::string_view text) {
    const double value = parseLeadingNumber<double>(text).value_or(0);
    return std::isfinite(value) ? value : 0;
}

std::string fromDouble(double value) {
    char digits[32];
    const auto end = std::to_chars(digits, std::end(digits), value, std::chars_format::general, 6);
    return {digits, end.ptr};
}

}  // namespace quarnel::protocols::text
