#pragma once

#include "libs/bytes/BitReader.h"

namespace quarnel::codecs::mpeg2 {

/// Reads an extension from behind its four-bit identifier.
inline bytes::BitReader afterIdentifier(std::span<const unsigned char> extension) {
    bytes::BitReader bits(extension);
    bits.skip(4);
    return bits;
}

}  // namespace quarnel::codecs::mpeg2
