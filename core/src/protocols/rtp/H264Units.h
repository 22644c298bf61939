#pragma once

#include "core/src/protocols/rtp/Bytes.h"
#include "quarnel/codecs/h264/NALU.h"

// The first byte of a NAL unit, which is never empty here, and of its fragments in RFC 6184.
namespace quarnel::protocols::rtp::nal {

using codecs::h264::NALU;

constexpr std::uint8_t kReferenceBits = 0x60;
constexpr std::uint8_t kTypeBits = 0x1F;
constexpr std::uint8_t kFirstFragment = 0x80;
constexpr std::uint8_t kLastFragment = 0x40;

inline std::uint8_t typeOf(ByteSpan unit) {
    return unit[0] & kTypeBits;
}

inline bool isReference(ByteSpan unit) {
    return (unit[0] & kReferenceBits) != 0;
}

/// Data partitions count as slices.
inline bool isSlice(ByteSpan unit) {
    return typeOf(unit) >= NALU::NON_IDR_SLICE && typeOf(unit) <= NALU::IDR_SLICE;
}

}  // namespace quarnel::protocols::rtp::nal
