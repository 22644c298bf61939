/*
 * Converts text between UTF-8, UTF-16 and wide strings by way of single code points, and packs it
 * into length-prefixed records. The two takeCodePoint overloads cut one code point off the front
 * of a view and put U+FFFD in place of what is malformed; the encoders build on them and so
 * receive valid code points only. Each call removes at least one unit, which is what ends the
 * loops that run until the view is empty. The view must not be empty when it is passed in.
 */
#include "libs/unicode/Unicode.h"

#include <locale>

namespace quarnel::unicode {
namespace {

constexpr char32_t kReplacement = 0xFFFD;
constexpr std::size_t kPrefixLength = 4;

/// The well-formed sequences of UTF-8: the Unicode Standard, table 3-7.
struct Sequence {
    unsigned char firstLead, lastLead;
    unsigned char lowestSecond, highestSecond;
    int trailing;
};
// Only the second byte has a range that depends on the lead. The narrower ones keep out overlong
// forms (after E0 and F0), surrogates (after ED) and values above U+10FFFF (after F4).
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
    // A stray trailing byte or an impossible lead costs just itself.
    if (sequence == std::end(kSequences)) return kReplacement;

    // Keeps the payload bits of the lead: five with one trailing byte, four with two, three with
    // three.
    char32_t codePoint = lead & (0x3F >> sequence->trailing);
    for (int index = 0; index < sequence->trailing; ++index) {
        // The end of the text reads as 0, which is below each allowed range, so a sequence cut
        // short fails the check below.
        const unsigned char next = text.empty() ? 0 : text.front();
        const unsigned char lowest = index == 0 ? sequence->lowestSecond : 0x80;
        const unsigned char highest = index == 0 ? sequence->highestSecond : 0xBF;
        // The byte that does not fit stays in `text` and starts the next character: E2 82 41
        // becomes U+FFFD and then A.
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
        // D83D and DE00 give 0x3D << 10 | 0x200, which is 0xF600, and so U+1F600.
        return 0x10000 + ((first & 0x3FF) << 10 | (second & 0x3FF));
    }
    // Half a pair stands for nothing by itself. A negative wchar_t has become a huge char32_t and
    // is caught by the upper limit.
    return isHigh(first) || isLow(first) || first > 0x10FFFF ? kReplacement : first;
}

void appendUtf8(std::string& text, char32_t codePoint) {
    constexpr unsigned char kLeadMarks[] = {0x00, 0xC0, 0xE0, 0xF0};
    // Each limit reached adds one trailing byte. U+20AC passes two, so the lead is E0 | 2 and the
    // bytes are E2 82 AC.
    int trailing = (codePoint >= 0x80) + (codePoint >= 0x800) + (codePoint >= 0x10000);
    text += static_cast<char>(kLeadMarks[trailing] | codePoint >> 6 * trailing);
    while (trailing-- > 0) text += static_cast<char>(0x80 | (codePoint >> 6 * trailing & 0x3F));
}

}  // namespace

std::wstring toWide(std::string_view utf8) {
    std::wstring wide;
    // Enough for any input, as each character uses up at least one byte.
    wide.reserve(utf8.size());
    while (!utf8.empty()) wide += static_cast<wchar_t>(takeCodePoint(utf8));
    return wide;
}

std::string toUtf8(std::wstring_view text) {
    std::string narrow;
    narrow.reserve(text.size());
    while (!text.empty()) appendUtf8(narrow, takeCodePoint(text));
    return narrow;
}

std::u16string toUtf16(std::wstring_view text) {
    std::u16string units;
    units.reserve(text.size());
    while (!text.empty()) {
        const char32_t codePoint = takeCodePoint(text);
        if (codePoint < 0x10000) {
            units += static_cast<char16_t>(codePoint);
        } else {
            units += static_cast<char16_t>(0xD800 | (codePoint - 0x10000) >> 10);
            // No subtraction is needed here, since 0x10000 leaves the low ten bits alone.
            units += static_cast<char16_t>(0xDC00 | (codePoint & 0x3FF));
        }
    }
    return units;
}

std::wstring widenWithLocale(std::string_view text) {
    // Without a NUL, find gives npos and substr keeps the whole text.
    text = text.substr(0, text.find('\0'));
    std::wstring wide(text.size(), L'\0');
    std::use_facet<std::ctype<wchar_t>>(std::locale())
        .widen(text.data(), text.data() + text.size(), wide.data());
    return wide;
}

std::string toRecord(std::wstring_view text) {
    const std::string narrow = toUtf8(text);
    std::string record;
    for (std::size_t index = 0; index < kPrefixLength; ++index) {
        // The cast keeps the low eight bits, so 300 bytes are announced as 2C 01 00 00.
        record += static_cast<char>(narrow.size() >> 8 * index);
    }
    return record + narrow;
}

bool readRecord(std::string_view bytes, std::wstring& text) {
    if (bytes.size() < kPrefixLength) return false;
    std::size_t length = 0;
    for (std::size_t index = kPrefixLength; index-- > 0;) {
        // Goes from the last prefix byte to the first, which ends up lowest. Without the cast, a
        // byte from 0x80 up could be sign-extended and spoil the higher bits.
        length = length << 8 | static_cast<unsigned char>(bytes[index]);
    }
    // The check on the size above keeps this subtraction from wrapping. Bytes after the record are
    // ignored.
    if (length > bytes.size() - kPrefixLength) return false;
    text = toWide(bytes.substr(kPrefixLength, length));
    return true;
}

}  // namespace quarnel::unicode
