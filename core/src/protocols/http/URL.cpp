/*
 * Percent-encodes text for use in a URL and reads pairs of numbers such as "640,480".
 */
#include "quarnel/protocols/http/URL.h"

#include <algorithm>

#include "core/src/protocols/text/Text.h"

namespace quarnel::protocols::http {

bool isUnreservedCharacter(char character) {
    const auto isIn = [character](char low, char high) {
        return character >= low && character <= high;
    };
    return isIn('a', 'z') || isIn('A', 'Z') || isIn('0', '9') ||
           text::contains("-._~", {&character, 1});
}

bool needsPercentEncoding(const std::string& text) {
    return !std::ranges::all_of(text, isUnreservedCharacter);
}

std::string percentEncode(const std::string& text) {
    constexpr char kDigits[] = "0123456789ABCDEF";
    std::string encoded;
    for (const char character : text) {
        // A negative char would give a negative index into kDigits.
        const auto byte = static_cast<unsigned char>(character);
        if (isUnreservedCharacter(character)) {
            encoded += character;
        } else {
            // A space, 0x20, becomes "%20". A percent sign is encoded as well, so encoding twice
            // turns that into "%2520".
            encoded += {'%', kDigits[byte >> 4], kDigits[byte & 15]};
        }
    }
    return encoded;
}

bool parseNumberPair(const std::string& pair, unsigned int& first, unsigned int& second) {
    const text::Halves halves = text::cut(pair, ',');
    const auto before = text::parseInteger<unsigned int>(halves.before);
    const auto after = text::parseInteger<unsigned int>(halves.after);
    if (!before || !after) return false;
    // Nothing is stored until both halves have parsed, so a failure leaves the caller's values
    // untouched.
    first = *before;
    second = *after;
    return true;
}

}  // namespace quarnel::protocols::http
