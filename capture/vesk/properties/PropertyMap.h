#pragma once

/// Typed access to the value texts of a capture's properties. Nothing here logs.

#include <map>
#include <string>
#include <string_view>
#include <type_traits>

#include "capture/project/PropertyText.h"

/// Value texts by property name.
using TVeskPropertyMap = std::map<std::string, std::string>;

/// Converts the whole text; false, with `value` untouched, when that fails. A minus sign makes an
/// unsigned number wrap around.
template <class T>
bool TryParse(std::string_view text, T& value) {
    if constexpr (std::is_unsigned_v<T> && !std::is_same_v<T, bool>) {
        if (text.starts_with('-') && text.find_first_of("+-", 1) == std::string_view::npos) {
            if (!TryParse(text.substr(1), value)) return false;
            value = -value;
            return true;
        }
    }
    const auto parsed = Fenra::ReadPropertyText<T>(text);
    if (parsed) value = *parsed;
    return parsed.has_value();
}

template <class T>
T ParseOr(std::string_view text, T fallback) {
    TryParse(text, fallback);
    return fallback;
}

/// Stricter than `TryParse`: knows exactly "0" and "1".
template <>
inline bool ParseOr<bool>(std::string_view text, bool fallback) {
    return text == "1" || (text != "0" && fallback);
}

/// False, with `value` untouched, when the name is absent or its text does not convert.
template <class T>
bool GetMapValue(const TVeskPropertyMap& properties, const std::string& name, T& value) {
    const auto found = properties.find(name);
    return found != properties.end() && TryParse(found->second, value);
}

inline bool EndsWith(std::string_view text, std::string_view suffix) {
    return text.ends_with(suffix);
}
