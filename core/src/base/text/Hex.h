/*
 * Turns bytes into hexadecimal text and single digits back into their values.
 */
#pragma once

#include <span>
#include <string>

namespace quarnel::hex {

inline constexpr char kLowerCase[] = "0123456789abcdef";
inline constexpr char kUpperCase[] = "0123456789ABCDEF";

/// -1 for a character that is no hexadecimal digit.
constexpr int valueOf(char digit) {
    if (digit >= '0' && digit <= '9') return digit - '0';
    if (digit >= 'a' && digit <= 'f') return digit - 'a' + 10;
    if (digit >= 'A' && digit <= 'F') return digit - 'A' + 10;
    return -1;
}

// Writes the high half of each byte first, so 0x2F becomes "2f". `digits` must hold 16 characters,
// indexed by the values 0 to 15.
inline std::string encode(std::span<const unsigned char> data, const char* digits = kLowerCase) {
    std::string text;
    text.reserve(2 * data.size());
    for (const unsigned char byte : data) {
        text += digits[byte >> 4];
        text += digits[byte & 15];
    }
    return text;
}

}  // namespace quarnel::hex
