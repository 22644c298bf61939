#pragma once

#include <optional>

#include "core/src/codecs/stream/BufferBytes.h"

// Searches for 00 00 01, the start code prefix of all MPEG streams.
namespace quarnel::codecs {

constexpr std::size_t kStartCodeLength = 3;

/// The position of the first 00 00 xx at or after `from` with xx from `lowest` to `highest`.
std::optional<std::size_t> findZeroPair(ByteSpan bytes, std::size_t from, std::uint8_t lowest,
                                        std::uint8_t highest);

inline std::optional<std::size_t> findStartCode(ByteSpan bytes, std::size_t from = 0) {
    return findZeroPair(bytes, from, 1, 1);
}

std::optional<std::size_t> findLastStartCode(ByteSpan bytes);

/// Leaves out the zero bytes that may pad a unit up to the next start code.
inline ByteSpan withoutTrailingZeros(ByteSpan bytes) {
    while (!bytes.empty() && bytes.back() == 0) bytes = bytes.first(bytes.size() - 1);
    return bytes;
}

}  // namespace quarnel::codecs
