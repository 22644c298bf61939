#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "quarnel/base/Buffer.h"

// Between the `Buffer`s of the interface and the contiguous bytes that the parsers work on.
namespace quarnel::codecs {

using Bytes = std::vector<std::uint8_t>;
using ByteSpan = std::span<const std::uint8_t>;

inline Bytes toBytes(ByteSpan bytes) {
    return {bytes.begin(), bytes.end()};
}

/// Takes `count` bytes out of `source`; nothing is taken when it holds fewer.
std::optional<Bytes> takeBytes(Buffer& source, std::size_t count);
Bytes takeUnreadBytes(Buffer& source);
/// All that `source` stores, whatever its read position.
Bytes storedBytes(const Buffer& source);
/// False when memory runs out.
bool appendBytes(Buffer& out, ByteSpan bytes);

}  // namespace quarnel::codecs
