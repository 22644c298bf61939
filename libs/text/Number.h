#pragma once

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

}  // namespace quarnel
