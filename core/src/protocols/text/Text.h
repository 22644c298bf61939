#pragma once

#include <charconv>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The lenient text handling that SDP and RTSP share. Views point into the text that was passed.
namespace quarnel::protocols::text {

std::string_view trim(std::string_view text);

inline bool contains(std::string_view text, std::string_view part) {
    return text.find(part) != std::string_view::npos;
}

/// What stands on either side of a separator. Without one, all of the text is `before`.
struct Halves {
    std::string_view before;
    std::string_view after;
    bool found;
};

/// Cuts at the first `separator`.
Halves cut(std::string_view text, char separator);

/// The trimmed pieces between separators, empty ones included.
std::vector<std::string_view> split(std::string_view text, char separator);

/// Whether two names are equal but for the case of their letters.
bool isSameName(std::string_view one, std::string_view other);

/// The value of "name=value" in a list separated by semicolons. The case of the name is free.
std::optional<std::string_view> findParameter(std::string_view list, std::string_view name);

/// The number at the start of the text; nothing when there is none, or when it does not fit.
template <class Integer>
std::optional<Integer> parseInteger(std::string_view text, int base = 10) {
    text = trim(text);
    if (text.starts_with('+')) text.remove_prefix(1);
    Integer value;
    const auto result = std::from_chars(text.data(), text.data() + text.size(), value, base);
    return result.ec == std::errc() ? std::optional(value) : std::nullopt;
}

template <class Integer>
Integer toInteger(std::string_view text, int base = 10) {
    return parseInteger<Integer>(text, base).value_or(0);
}

/// 0 unless the text starts with a finite number.
double toDouble(std::string_view text);

/// At most six significant digits: "0", "12.5", "1.23457e+06".
std::string fromDouble(double value);

}  // namespace quarnel::protocols::text
