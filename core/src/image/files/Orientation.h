#pragma once

#include "core/src/codecs/stream/BufferBytes.h"
#include "quarnel/image/Image.h"

/// Cameras store a picture as their sensor lay, and note how to hold it.
namespace quarnel::imagefiles {

/// By the numbers of TIFF 6.0 and Exif, from 1 to 8.
using Orientation = unsigned int;
constexpr Orientation kUpright = 1;

/// That of the first picture of a TIFF file, or of Exif data, which have the same form. Upright
/// unless they say otherwise.
Orientation orientationOf(codecs::ByteSpan tiff);

/// Gives `upright` the pixels of a packed or grey picture.
bool turnUpright(Image& upright, const Image& stored, Orientation orientation);

/// Has `decode(Image&)` read the picture as it is stored, and turns that where it has to be.
template <class Decode>
bool decodeUpright(Image& image, Orientation orientation, Decode decode) {
    if (orientation == kUpright) return decode(image);
    Image stored;
    return decode(stored) && turnUpright(image, stored, orientation);
}

}  // namespace quarnel::imagefiles
