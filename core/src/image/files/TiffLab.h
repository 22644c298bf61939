#pragma once

#include "core/src/image/files/TiffFile.h"

namespace quarnel::imagefiles {

/// The chromaticity of the white to which the colours of a picture relate.
struct White {
    double x, y;
};

White whiteOf(TIFF* tiff);

/// Takes lightness (0 to 255) and the colour axes (from -128, stored as 0) in the places of red,
/// green and blue, and leaves sRGB there.
void convertLabToBGR(Image& image, const White& white);

}  // namespace quarnel::imagefiles
