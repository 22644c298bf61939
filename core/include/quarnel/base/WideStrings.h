#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "quarnel/Export.h"

// Conversions between UTF-8 and wide text. A `wchar_t` holds a whole code point here; UTF-16
// surrogate pairs are understood too. What is ill-formed becomes U+FFFD.
namespace quarnel {

QUARNEL_API std::wstring utf8ToWide(std::string_view text);
QUARNEL_API std::string wideToUtf8(std::wstring_view text);

/// The buffer forms return the length of the whole result. When that is above `capacity`, the
/// buffer holds nothing of use. They write no terminator.
QUARNEL_API std::size_t utf8ToWideBuffer(const char* text, std::size_t length, wchar_t* buffer,
                                         std::size_t capacity);
QUARNEL_API std::size_t cStringToWideBuffer(const char* text, wchar_t* buffer,
                                            std::size_t capacity);
QUARNEL_API std::size_t wideToUtf8Buffer(const wchar_t* text, std::size_t length, char* buffer,
                                         std::size_t capacity);
QUARNEL_API std::size_t wideCStringToUtf8Buffer(const wchar_t* text, char* buffer,
                                                std::size_t capacity);

/// The vector forms replace the contents of `result`.
QUARNEL_API void utf8ToWideVector(const char* text, std::size_t length,
                                  std::vector<wchar_t>& result);
QUARNEL_API void wideToUtf8Vector(const wchar_t* text, std::size_t length,
                                  std::vector<char>& result);
QUARNEL_API void copyWideVector(const wchar_t* text, std::size_t length,
                                std::vector<wchar_t>& result);

/// Appends a 32-bit little-endian byte count, then the text as UTF-8.
QUARNEL_API void appendLengthPrefixedUtf8(std::wstring_view text, std::vector<std::uint8_t>& bytes);
/// Reads that form. False, leaving `text` alone, when it is not all `available`.
QUARNEL_API bool readLengthPrefixedUtf8(const std::uint8_t* bytes, std::size_t available,
                                        std::wstring& text);

/// Widens each byte before the first zero by the global locale.
QUARNEL_API std::wstring widenWithLocale(std::string_view text);

}  // namespace quarnel
