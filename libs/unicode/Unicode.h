#pragma once

#include <algorithm>
#include <cstddef>
#include <string>
#include <string_view>
#include <utility>

// Conversions between UTF-8, UTF-16 and wide text. A wide character is a whole code point; a
// surrogate pair in wide input is understood too. Each invalid sequence becomes U+FFFD.
namespace quarnel::unicode {

std::wstring toWide(std::string_view utf8);
std::string toUtf8(std::wstring_view text);
std::u16string toUtf16(std::wstring_view text);

/// Widens byte by byte in the global locale, up to the first NUL.
std::wstring widenWithLocale(std::string_view text);

/// A record is a little-endian 32-bit byte count and that many bytes of UTF-8.
std::string toRecord(std::wstring_view text);
/// False, with `text` untouched, when the record is longer than `bytes`.
bool readRecord(std::string_view bytes, std::wstring& text);

/// Gives the text's length, and writes it, without a terminator, only when it fits.
template <class Character, class Size>
Size copyIfItFits(const std::basic_string<Character>& text, Character* buffer, Size capacity) {
    if (std::cmp_less_equal(text.size(), capacity)) std::ranges::copy(text, buffer);
    return static_cast<Size>(text.size());
}

}  // namespace quarnel::unicode
