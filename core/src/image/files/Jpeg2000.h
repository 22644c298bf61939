#pragma once

#include "core/src/codecs/stream/BufferBytes.h"
#include "quarnel/image/Image.h"

// JPEG 2000 for the formats that embed its files.
namespace quarnel::imagefiles {

/// Of samples of 16 bits, the lowest `significantBits` count; if those are all, the samples tell.
bool decodeJpeg2000(Image& image, codecs::ByteSpan file, unsigned int significantBits = 16,
                    unsigned int reduce = 0, unsigned int layers = 0);

}  // namespace quarnel::imagefiles
