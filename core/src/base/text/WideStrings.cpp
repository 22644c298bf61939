#include "quarnel/base/WideStrings.h"

#include <algorithm>
#include <locale>

namespace quarnel {
namespace {

constexpr char32_t kReplacement = 0xFFFD;
constexpr std::size_t kPrefixLength = 4;

/// The well-formed sequences of UTF-8: the Unicode Standard, table 3-7.
struct Sequence {
    unsigned char firstLead, lastLead;
    unsigned char lowestSecond, highestSecond;
    int trailing;
};
constexpr Sequence kSequences[] = {
    {0xC2, 0xDF, 0x80, 0xBF, 1}, {0xE0, 0xE0, 0xA0, 0xBF, 2}, {0xE1, 0xEC, 0x80, 0xBF, 2},
    {0xED, 0xED, 0x80, 0x9F, 2}, {0xEE, 0xEF, 0x80, 0xBF, 2}, {0xF0, 0xF0, 0x90, 0xBF, 3},
    {0xF1, 0xF3, 0x80, 0xBF, 3}, {0xF4, 0xF4, 0x80, 0x8F, 3},
};

/// Takes one character, or the longest start of one, from the front of `text`.
char32_t takeCodePoint(std::string_view& text) {
    const unsigned char lead = text.front();
    text.remove_prefix(1);
    if (lead < 0x80) return lead;
    const Sequence* const sequence = std::ranges::find_if(kSequences, [&](const Sequence& row) {
        return lead >= row.firstLead && lead <= row.lastLead;
    });
    if (sequence == std::end(kSequences)) return kReplacement;

    char32_t codePoint = lead & (0x3F >> sequence->trailing);
    for (int index = 0; index < sequence->trailing; ++index) {
        const unsigned char next = text.empty() ? 0 : text.front();
        const unsigned char lowest = index == 0 ? sequence->lowestSecond : 0x80;
        const unsigned char highest = index == 0 ? sequence->highestSecond : 0xBF;
        if (next < lowest || next > highest) return kReplacement;
        codePoint = codePoint << 6 | (next & 0x3F);
        text.remove_prefix(1);
    }
    return codePoint;
}

char32_t takeCodePoint(std::wstring_view& text) {
    const auto isHigh = [](char32_t unit) { return unit >= 0xD800 && unit < 0xDC00; };
    const auto isLow = [](char32_t unit) { return unit >= 0xDC00 && unit < 0xE000; };
    const char32_t first = text.front();
    text.remove_prefix(1);
    if (isHigh(first) && !text.empty() && isLow(text.front())) {
        const char32_t second = text.front();
        text.remove_prefix(1);
        return 0x10000 + ((first & 0x3FF) << 10 | (second & 0x3FF));
    }
    return isHigh(first) || isLow(first) || first > 0x10FFFF ? kReplacement : first;
}

void appendUtf8(std::string& text, char32_t codePoint) {
    constexpr unsigned char kLeadMarks[] = {0x00, 0xC0, 0xE0, 0xF0};
    int trailing = (codePoint >= 0x80) + (codePoint >= 0x800) + (codePoint >= 0x10000);
    text += static_cast<char>(kLeadMarks[trailing] | codePoint >> 6 * trailing);
    while (trailing-- > 0) text += static_cast<char>(0x80 | (codePoint >> 6 * trailing & 0x3F));
}

template <class Character>
std::size_t copyIfItFits(const std::basic_string<Character>& text, Character* buffer,
                         std::size_t capacity) {
    if (text.size() <= capacity) std::ranges::copy(text, buffer);
    return text.size();
}

}  // namespace

std::wstring utf8ToWide(std::string_view text) {
    std::wstring wide;
    wide.reserve(text.size());
    while (!text.empty()) wide += static_cast<wchar_t>(takeCodePoint(text));
    return wide;
}

std::string wideToUtf8(std::wstring_view text) {
    std::string narrow;
    narrow.reserve(text.size());
    while (!text.empty()) appendUtf8(narrow, takeCodePoint(text));
    return narrow;
}

std::size_t utf8ToWideBuffer(const char* text, std::size_t length, wchar_t* buffer,
                             std::size_t capacity) {
    return copyIfItFits(utf8ToWide({text, length}), buffer, capacity);
}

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
    result.assign(wide.begin(), wide.end());
}

void wideToUtf8Vector(const wchar_t* text, std::size_t length, std::vector<char>& result) {
    const std::string narrow = wideToUtf8({text, length});
    result.assign(narrow.begin(), narrow.end());
}

void copyWideVector(const wchar_t* text, std::size_t length, std::vector<wchar_t>& result) {
    result.assign(text, text + length);
}

void appendLengthPrefixedUtf8(std::wstring_view text, std::vector<std::uint8_t>& bytes) {
    const std::string narrow = wideToUtf8(text);
    for (std::size_t index = 0; index < kPrefixLength; ++index) {
        bytes.push_back(static_cast<std::uint8_t>(narrow.size() >> 8 * index));
    }
    bytes.insert(bytes.end(), narrow.begin(), narrow.end());
}

bool readLengthPrefixedUtf8(const std::uint8_t* bytes, std::size_t available, std::wstring& text) {
    if (available < kPrefixLength) return false;
    std::size_t length = 0;
    for (std::size_t index = kPrefixLength; index-- > 0;) length = length << 8 | bytes[index];
    if (length > available - kPrefixLength) return false;
    text = utf8ToWide({reinterpret_cast<const char*>(bytes + kPrefixLength), length});
    return true;
}

std::wstring widenWithLocale(std::string_view text) {
    text = text.substr(0, text.find('\0'));
    std::wstring wide(text.size(), L'\0');
    std::use_facet<std::ctype<wchar_t>>(std::locale())
        .widen(text.data(), text.data() + text.size(), wide.data());
    return wide;
}

}  // namespace quarnel
