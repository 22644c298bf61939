#pragma once

#include "core/src/image/files/Endpoints.h"

/// What FreeImage makes nothing of: it drops the alpha of grey pictures, and takes colours that
/// were multiplied by their alpha for plain ones.
namespace quarnel::imagefiles {

/// Of 8 bits and in one plane, as `readGreyWithAlpha` takes it.
bool isGreyWithAlpha(ByteSpan tiff);
/// Gives `BGRA32`.
bool readGreyWithAlpha(Image& image, ByteSpan tiff);

bool hasMultipliedColors(ByteSpan tiff);
/// Gives a `BGRA32` picture its plain colours.
void divideByAlpha(Image& image);

}  // namespace quarnel::imagefiles
