/*
 * Offers conversions between UTF-8 and wide text as strings, caller's buffers, vectors and
 * length-prefixed records, and leaves the work to the unicode library. The buffer functions
 * convert the whole text into a temporary string first and pass on what copyIfItFits returns.
 */
#include "quarnel/base/WideStrings.h"

#include "libs/unicode/Unicode.h"

namespace quarnel {

using unicode::copyIfItFits;

std::wstring utf8ToWide(std::string_view text) {
    return unicode::toWide(text);
}

std::string wideToUtf8(std::wstring_view text) {
    return unicode::toUtf8(text);
}

std::size_t utf8ToWideBuffer(const char* text, std::size_t length, wchar_t* buffer,
                             std::size_t capacity) {
    return copyIfItFits(utf8ToWide({text, length}), buffer, capacity);
}

// Measures the text up to its terminator, so it must be terminated and not null.
std::size_t cStringToWideBuffer(const char* text, wchar_t* buffer, std::size_t capacity) {
    return copyIfItFits(utf8ToWide(text), buffer, capacity);
}

std::size_t wideToUtf8Buffer(const wchar_t* text, std::size_t length, char* buffer,
                             std::size_t capacity) {
    return copyIfItFits(wideToUtf8({text, length}), buffer, capacity);
}

std::size_t wideCStringToUtf8Buffer(const wchar_t* text, char* buffer, std::size_t capacity) {
    return copyIfItFits(wideToUtf8(text), buffer, capacity);
}

void utf8ToWideVector(const char* text, std::size_t length, std::vector<wchar_t>& result) {
    const std::wstring wide = utf8ToWide({text, length});
    // Replaces what the vector held, and adds no terminator.
    result.assign(wide.begin(), wide.end());
}

void wideToUtf8Vector(const wchar_t* text, std::size_t length, std::vector<char>& result) {
    const std::string narrow = wideToUtf8({text, length});
    result.assign(narrow.begin(), narrow.end());
}

void copyWideVector(const wchar_t* text, std::size_t length, std::vector<wchar_t>& result) {
    // `text` must not point into `result`, which assign does not allow.
    result.assign(text, text + length);
}

void appendLengthPrefixedUtf8(std::wstring_view text, std::vector<std::uint8_t>& bytes) {
    const std::string record = unicode::toRecord(text);
    // Appended, so that several records can follow each other in `bytes`.
    bytes.insert(bytes.end(), record.begin(), record.end());
}

bool readLengthPrefixedUtf8(const std::uint8_t* bytes, std::size_t available, std::wstring& text) {
    return unicode::readRecord({reinterpret_cast<const char*>(bytes), available}, text);
}

std::wstring widenWithLocale(std::string_view text) {
    return unicode::widenWithLocale(text);
}

}  // namespace quarnel
