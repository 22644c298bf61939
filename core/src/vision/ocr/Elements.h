#pragma once

#include <charconv>
#include <cmath>
#include <concepts>
#include <cstdint>
#include <limits>
#include <string>
#include <string_view>

#include "quarnel/base/ConfigurationFileElement.h"

namespace quarnel::vision::ocr {

// Each gives the first of a name, and changes nothing when there is none.

inline bool findAttribute(std::string& value, const ConfigurationFileElement& element,
                          const std::string& name) {
    std::string found;
    if (!element.getAttributeValue(found, name)) return false;
    value = found;
    return true;
}

inline bool findElement(ConfigurationFileElement& child, const ConfigurationFileElement& parent,
                        std::string_view name) {
    for (const auto& element : parent.getChildren()) {
        if (element.getName() != name) continue;
        child = element;
        return true;
    }
    return false;
}

// Each reads the whole text, and changes nothing when it is not such a number.

template <std::integral Integer>
bool parse(Integer& value, std::string_view text) {
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    std::int64_t number;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size()) return false;
    // A negative number for an unsigned one counts modulo 2^32, so that it can be an offset.
    constexpr auto kLeast = std::signed_integral<Integer>
                                ? std::int64_t{std::numeric_limits<Integer>::min()}
                                : -std::int64_t{std::numeric_limits<Integer>::max()};
    if (number < kLeast || number > std::int64_t{std::numeric_limits<Integer>::max()}) return false;
    value = static_cast<Integer>(number);
    return true;
}

inline bool parse(float& value, std::string_view text) {
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    float number;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size() || !std::isfinite(number)) {
        return false;
    }
    value = number;
    return true;
}

}  // namespace quarnel::vision::ocr
