#pragma once

#include "quarnel/image/Image.h"

namespace quarnel {

/// Converts with the truncating arithmetic of `Image`'s single-pixel conversions, into a
/// destination of the source's size. Chroma is averaged on the way down and repeated on the way up.
void convertExactly(Image& destination, const Image& source);

}  // namespace quarnel
