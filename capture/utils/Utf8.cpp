#include "capture/utils/Utf8.h"

#include <algorithm>

#include "libs/unicode/Unicode.h"

namespace unicode = quarnel::unicode;
using unicode::copyIfItFits;

std::wstring Utf8ToWide(std::string_view text) {
    return unicode::toWide(text);
}

std::string WideToUtf8(std::wstring_view text) {
    return unicode::toUtf8(text);
}

int Utf8ToWideBuffer(const char* text, int byteCount, wchar_t* buffer, int capacity) {
    return copyIfItFits(Utf8ToWide({text, text + std::max(byteCount, 0)}), buffer, capacity);
}

int WideToUtf8Buffer(const wchar_t* text, int count, char* buffer, int capacity) {
    return copyIfItFits(WideToUtf8({text, text + std::max(count, 0)}), buffer, capacity);
}

int Utf8ToWideBufferZ(const char* text, wchar_t* buffer, int capacity) {
    return copyIfItFits(Utf8ToWide(text), buffer, capacity);
}

int WideToUtf8BufferZ(const wchar_t* text, char* buffer, int capacity) {
    return copyIfItFits(WideToUtf8(text), buffer, capacity);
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
    return unicode::widenWithLocale(text);
}

void AppendUtf8Record(const std::wstring& text, std::vector<char>& out) {
    const std::string record = unicode::toRecord(text);
    out.insert(out.end(), record.begin(), record.end());
}

bool ReadUtf8Record(const void* record, std::size_t available, std::wstring& out) {
    return unicode::readRecord({static_cast<const char*>(record), available}, out);
}
