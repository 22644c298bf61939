#pragma once

#include <initializer_list>
#include <optional>
#include <string_view>

/// What the validators are made of. In a pattern '#' is a digit, '?' a digit or a hyphen, '*' any
/// byte, "[..]" one of the bytes listed, and '|' separates alternatives of one length.
namespace quarnel::nitf::patterns {

inline std::string_view view(const unsigned char* text, unsigned int count) {
    return {reinterpret_cast<const char*>(text), count};
}

/// Whether the patterns, one after the other, cover all of `text`.
bool matches(std::string_view text, std::initializer_list<std::string_view> patterns);

/// How many bytes at the start of `text` the best alternative lets pass.
unsigned int countPassing(std::string_view text, std::string_view pattern);

/// True for an empty text.
inline bool consistsOf(std::string_view text, std::string_view bytes) {
    return text.find_first_not_of(bytes) == text.npos;
}

inline std::size_t signLength(std::string_view text) {
    return text.starts_with('+') || text.starts_with('-') ? 1 : 0;
}

/// The number with which `text` begins. NaN, which fails every comparison, stands for no real
/// number.
std::optional<unsigned int> leadingUnsigned(std::string_view text);
double leadingReal(std::string_view text);

}  // namespace quarnel::nitf::patterns
