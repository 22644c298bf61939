/*
 * Writes text behind a length byte and computes padding to four-byte words.
 */
#pragma once

#include <cstdint>
#include <string>

#include "core/src/protocols/rtp/Bytes.h"

namespace quarnel::protocols::rtp {

constexpr std::size_t kLongestText = 255;
constexpr std::size_t kNameLength = 4;
constexpr std::uint8_t kEndOfItems = 0;

inline std::size_t bytesToWordEnd(std::size_t position) {
    // Unsigned arithmetic wraps: position 5 gives 3, and 8 gives 0.
    return -position % 4;
}

inline void writeText(ByteWriter& out, const std::string& text) {
    out.u8(static_cast<std::uint8_t>(text.size())).text(text);
}

}  // namespace quarnel::protocols::rtp
