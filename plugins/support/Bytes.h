#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "quarnel/base/Buffer.h"

// Byte handling that every codec plug-in needs.
namespace quarnel::plugins {

using Bytes = std::vector<std::uint8_t>;
using ByteSpan = std::span<const std::uint8_t>;

/// The prefix of every unit in an MPEG or H.264 byte stream.
inline constexpr std::uint8_t kStartCode[] = {0, 0, 1};
inline constexpr std::size_t kStartCodeLength = sizeof kStartCode;

inline void append(Bytes& bytes, ByteSpan more) {
    bytes.insert(bytes.end(), more.begin(), more.end());
}

/// Takes `count` bytes out of `source`; nothing is taken when it holds fewer.
std::optional<Bytes> takeBytes(Buffer& source, std::size_t count);
/// All that `source` stores, whatever its read position.
Bytes storedBytes(const Buffer& source);
bool writeBytes(Buffer& out, ByteSpan bytes);

/// The position of the first `pattern` at or after `from`.
std::optional<std::size_t> find(ByteSpan bytes, ByteSpan pattern, std::size_t from = 0);

}  // namespace quarnel::plugins
