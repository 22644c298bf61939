#pragma once

#include <optional>

#include "core/src/codecs/stream/BufferBytes.h"
#include "quarnel/misb/ItemValues.h"

namespace quarnel::misb::items {

/// The 16-bit sum of MISB ST 0601.
std::uint32_t runningSum(codecs::ByteSpan bytes);
/// CRC-16/AUG-CCITT.
std::uint32_t crc16(codecs::ByteSpan bytes);
/// CRC-32/MPEG-2.
std::uint32_t crc32(codecs::ByteSpan bytes);

/// The last item of a local set, which covers the packet from its key to this item's length.
struct Checksum {
    unsigned int tag = 0;
    std::size_t width = 0;
    std::uint32_t (*function)(codecs::ByteSpan) = nullptr;

    /// What the last bytes of `set` should be; nothing when it is too short to end in this item.
    std::optional<std::uint32_t> calculate(const klv::LocalSet& set) const;
    bool appendTo(klv::LocalSet& set) const;
};

}  // namespace quarnel::misb::items
