/*
 * Tells whether a TIFF marks its colours as multiplied by their alpha, and undoes that in place in
 * pictures of four bytes per pixel.
 */
#include "core/src/image/files/TiffAlpha.h"

#include "core/src/image/Planes.h"
#include "core/src/image/files/TiffFile.h"

namespace quarnel::imagefiles {

bool hasMultipliedColors(ByteSpan tiff) {
    TiffInput input{tiff};
    const TiffFile file = openTiff(input);
    return file && extraSampleOf(file.get()) == EXTRASAMPLE_ASSOCALPHA;
}

void divideByAlpha(Image& image) {
    for (unsigned int y = 0; y < image.getHeight(); ++y) {
        unsigned char* pixel = planes::row(image, y);
        for (unsigned int x = 0; x < image.getWidth(); ++x, pixel += 4) {
            const unsigned int alpha = pixel[3];
            if (alpha == 0) continue;
            // Rounds to the nearest level: 64 at an alpha of 128 becomes (16320 + 64) / 128 = 128.
            for (int i = 0; i < 3; ++i) {
                pixel[i] = static_cast<unsigned char>(
                    std::min((pixel[i] * 255 + alpha / 2) / alpha, 255U));
            }
        }
    }
}

}  // namespace quarnel::imagefiles
