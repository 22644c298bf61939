#pragma once

#include <algorithm>
#include <charconv>
#include <optional>
#include <string_view>

namespace quarnel {

/// The decimal number that is the whole text, whatever the locale. A sign may lead, nothing else.
template <class Number>
std::optional<Number> parseNumber(std::string_view text) {
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    Number number{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return number;
}

/// The decimal number with which the text begins, after any white space. None where it overflows.
template <class Number>
std::optional<Number> parseLeadingNumber(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    Number number{};
    const auto error = std::from_chars(text.data(), text.data() + text.size(), number).ec;
    return error == std::errc() ? std::optional(number) : std::nullopt;
}

}  // namespace quarnel
