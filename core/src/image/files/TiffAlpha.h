#pragma once

#include "core/src/image/files/Endpoints.h"

/// FreeImage takes colours that were multiplied by their alpha for plain ones.
namespace quarnel::imagefiles {

bool hasMultipliedColors(ByteSpan tiff);
/// Gives a `BGRA32` picture its plain colours.
void divideByAlpha(Image& image);

}  // namespace quarnel::imagefiles
