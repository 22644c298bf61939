#include "capture/utils/Utf8.h"

#include <algorithm>
#include <cstdint>
#include <locale>

namespace {

constexpr char32_t kReplacement = 0xFFFD;
constexpr std::size_t kRecordHeaderSize = 4;

/// The well-formed sequences of more than one byte: table 3-7 of the Unicode standard.
struct VSequenceForm {
    std::uint8_t m_FirstLead, m_LastLead;
    std::uint8_t m_LowestSecond, m_HighestSecond;
    int m_Trailing;
};
constexpr VSequenceForm kForms[] = {
    {0xC2, 0xDF, 0x80, 0xBF, 1}, {0xE0, 0xE0, 0xA0, 0xBF, 2}, {0xE1, 0xEC, 0x80, 0xBF, 2},
    {0xED, 0xED, 0x80, 0x9F, 2}, {0xEE, 0xEF, 0x80, 0xBF, 2}, {0xF0, 0xF0, 0x90, 0xBF, 3},
    {0xF1, 0xF3, 0x80, 0xBF, 3}, {0xF4, 0xF4, 0x80, 0x8F, 3},
};

char32_t TakeCodePoint(std::string_view& text) {
    const auto lead = static_cast<std::uint8_t>(text.front());
    text.remove_prefix(1);
    if (lead < 0x80) return lead;

    const auto* form = std::ranges::find_if(kForms, [lead](const VSequenceForm& candidate) {
        return lead >= candidate.m_FirstLead && lead <= candidate.m_LastLead;
    });
    if (form == std::end(kForms)) return kReplacement;

    char32_t code = lead & (0x3F >> form->m_Trailing);
    for (int index = 0; index < form->m_Trailing; ++index) {
        const std::uint8_t next = text.empty() ? 0 : text.front();
        const bool fits = index == 0 ? next >= form->m_LowestSecond && next <= form->m_HighestSecond
                                     : (next & 0xC0) == 0x80;
        if (!fits) return kReplacement;
        code = code << 6 | (next & 0x3F);
        text.remove_prefix(1);
    }
    return code;
}

char32_t TakeCodePoint(std::wstring_view& text) {
    const auto code = static_cast<char32_t>(text.front());
    text.remove_prefix(1);
    if (code < 0xD800 || code > 0xDFFF) return code <= 0x10FFFF ? code : kReplacement;

    const char32_t low = text.empty() ? 0 : text.front();
    if (code > 0xDBFF || low < 0xDC00 || low > 0xDFFF) return kReplacement;
    text.remove_prefix(1);
    return 0x10000 + ((code - 0xD800) << 10) + (low - 0xDC00);
}

void AppendCodePoint(char32_t code, std::string& out) {
    constexpr std::uint8_t kLeadMarks[] = {0x00, 0xC0, 0xE0, 0xF0};
    int trailing = (code >= 0x80) + (code >= 0x800) + (code >= 0x10000);
    out += static_cast<char>(kLeadMarks[trailing] | code >> 6 * trailing);
    while (trailing-- > 0) out += static_cast<char>(0x80 | (code >> 6 * trailing & 0x3F));
}

template <class Char>
int CopyIfItFits(const std::basic_string<Char>& text, Char* buffer, int capacity) {
    if (std::ssize(text) <= capacity) std::ranges::copy(text, buffer);
    return static_cast<int>(text.size());
}

}  // namespace

std::wstring Utf8ToWide(std::string_view text) {
    std::wstring wide;
    wide.reserve(text.size());
    while (!text.empty()) wide += static_cast<wchar_t>(TakeCodePoint(text));
    return wide;
}

std::string WideToUtf8(std::wstring_view text) {
    std::string narrow;
    narrow.reserve(text.size());
    while (!text.empty()) AppendCodePoint(TakeCodePoint(text), narrow);
    return narrow;
}

int Utf8ToWideBuffer(const char* text, int byteCount, wchar_t* buffer, int capacity) {
    return CopyIfItFits(Utf8ToWide({text, text + std::max(byteCount, 0)}), buffer, capacity);
}

int WideToUtf8Buffer(const wchar_t* text, int count, char* buffer, int capacity) {
    return CopyIfItFits(WideToUtf8({text, text + std::max(count, 0)}), buffer, capacity);
}

int Utf8ToWideBufferZ(const char* text, wchar_t* buffer, int capacity) {
    return CopyIfItFits(Utf8ToWide(text), buffer, capacity);
}

int WideToUtf8BufferZ(const wchar_t* text, char* buffer, int capacity) {
    return CopyIfItFits(WideToUtf8(text), buffer, capacity);
}

void Utf8ToWideVector(const char* text, std::size_t byteCount, std::vector<wchar_t>& out) {
    const std::wstring wide = Utf8ToWide({text, byteCount});
    out.assign(wide.begin(), wide.end());
}

void WideToUtf8Vector(const wchar_t* text, std::size_t count, std::vector<char>& out) {
    const std::string narrow = WideToUtf8({text, count});
    out.assign(narrow.begin(), narrow.end());
}

void AssignWideVector(const wchar_t* text, std::size_t count, std::vector<wchar_t>& out) {
    out.assign(text, text + count);
}

std::wstring WidenWithLocale(const std::string& text) {
    const std::string_view bytes = text.c_str();
    std::wstring wide(bytes.size(), L'\0');
    std::use_facet<std::ctype<wchar_t>>(std::locale())
        .widen(bytes.data(), bytes.data() + bytes.size(), wide.data());
    return wide;
}

void AppendUtf8Record(const std::wstring& text, std::vector<char>& out) {
    const std::string narrow = WideToUtf8(text);
    for (std::size_t index = 0; index < kRecordHeaderSize; ++index) {
        out.push_back(static_cast<char>(narrow.size() >> 8 * index));
    }
    out.insert(out.end(), narrow.begin(), narrow.end());
}

bool ReadUtf8Record(const void* record, std::size_t available, std::wstring& out) {
    if (available < kRecordHeaderSize) return false;
    const auto* bytes = static_cast<const char*>(record);
    std::size_t length = 0;
    for (std::size_t index = 0; index < kRecordHeaderSize; ++index) {
        length |= std::size_t{static_cast<std::uint8_t>(bytes[index])} << 8 * index;
    }
    if (length > available - kRecordHeaderSize) return false;
    out = Utf8ToWide({bytes + kRecordHeaderSize, length});
    return true;
}
