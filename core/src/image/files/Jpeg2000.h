#pragma once

#include "core/src/codecs/stream/BufferBytes.h"
#include "quarnel/image/Image.h"

// JPEG 2000 for the formats that embed its files.
namespace quarnel::imagefiles {

/// Of deeper samples, the lowest `significantBits` count.
bool decodeJpeg2000(Image& image, codecs::ByteSpan file, unsigned int reduce = 0,
                    unsigned int layers = 0, unsigned int significantBits = 32);

}  // namespace quarnel::imagefiles
