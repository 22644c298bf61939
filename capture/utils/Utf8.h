#pragma once

/// Conversions between UTF-8 and wide text. A wide character is a whole code point; a UTF-16
/// surrogate pair in wide input is understood too. Each invalid sequence becomes U+FFFD.

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

std::wstring Utf8ToWide(std::string_view text);
std::string WideToUtf8(std::wstring_view text);

/// These give the length of the converted text. They write it, without a terminator, only when it
/// fits in `capacity`.
int Utf8ToWideBuffer(const char* text, int byteCount, wchar_t* buffer, int capacity);
int WideToUtf8Buffer(const wchar_t* text, int count, char* buffer, int capacity);
int Utf8ToWideBufferZ(const char* text, wchar_t* buffer, int capacity);
int WideToUtf8BufferZ(const wchar_t* text, char* buffer, int capacity);

void Utf8ToWideVector(const char* text, std::size_t byteCount, std::vector<wchar_t>& out);
void WideToUtf8Vector(const wchar_t* text, std::size_t count, std::vector<char>& out);
void AssignWideVector(const wchar_t* text, std::size_t count, std::vector<wchar_t>& out);

/// Widens byte by byte in the global locale, up to the first NUL.
std::wstring WidenWithLocale(const std::string& text);

/// A record is a little-endian 32-bit byte count and that many bytes of UTF-8.
void AppendUtf8Record(const std::wstring& text, std::vector<char>& out);
/// False, with `out` untouched, when the record is longer than `available`.
bool ReadUtf8Record(const void* record, std::size_t available, std::wstring& out);
