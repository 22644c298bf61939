/*
 * Shared rules for how sets lay out tags and lengths, with small helpers that apply them.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

#include "core/src/codecs/klv/Wire.h"

namespace quarnel::codecs::klv {

constexpr std::size_t kBer = 0;  // in place of a fixed width
constexpr std::size_t kMaximumValueLength = std::numeric_limits<std::uint32_t>::max();
constexpr std::size_t kLongestGlobalTag = 12;
constexpr std::size_t kShortestGlobalTagField = 3;

inline std::size_t tagWidth(const Key& key) {
    constexpr std::size_t kWidths[] = {1, kBer, 2, 4};
    // Bits 3 and 4 of the sixth key byte choose the width: 0x53 selects entry 2, two bytes, and
    // 0x0B selects entry 1, kBer.
    return kWidths[key[5] >> 3 & 3];
}

inline bool fits(std::uint64_t number, std::size_t width) {
    return width == kBer || byteWidth(number) <= width;
}

/// The global tag at `bytes`, with its closing zero.
inline ByteSpan globalTag(const std::uint8_t* bytes, std::size_t available = kLongestGlobalTag) {
    const std::size_t limit = std::min(available, kLongestGlobalTag);
    std::size_t length = 0;
    while (length < limit && bytes[length] != 0) ++length;
    // Counts the zero only if it lies within the limit, so a tag without one ends at the limit and
    // no byte beyond it is covered.
    return {bytes, std::min(length + 1, limit)};
}

inline bool replaceContents(Buffer& out, ByteSpan bytes) {
    out.clear();
    return appendBytes(out, bytes);
}

}  // namespace quarnel::codecs::klv
