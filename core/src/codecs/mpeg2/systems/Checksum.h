#pragma once

#include "core/src/codecs/stream/BufferBytes.h"

namespace quarnel::codecs::mpeg2 {

// The CRC_32 of ISO/IEC 13818-1 Annex A, which closes tables and program stream maps.

constexpr std::size_t kChecksumLength = 4;

void appendChecksum(Bytes& bytes);
bool endsInItsChecksum(ByteSpan bytes);

}  // namespace quarnel::codecs::mpeg2
