/*
 * Converts planar full-range YCbCr to packed BGR, row by row, reading each chroma sample for as
 * many pixels as the subsampling asks.
 */
#include "plugins/j2kdecoder/Samples.h"

#include <algorithm>

namespace quarnel::plugins {
namespace {

// The shift halves a chroma coordinate: in 4:2:0, the pixel at column 5, row 5 uses the sample at
// column 2, row 2. Luma is never shifted.
unsigned int shiftX(const Image& image, unsigned int plane) {
    return plane > 0 && image.getColorSpace() != Image::YUV444;
}

unsigned int shiftY(const Image& image, unsigned int plane) {
    return plane > 0 && image.getColorSpace() == Image::YUV420;
}

auto* rowOf(auto& image, unsigned int plane, std::size_t y) {
    return image.getBaseAddress(plane) + y * image.getStride(plane);
}

}  // namespace

bool convertSYCC(const Image& ycc, Image& bgr) {
    if (!bgr.setParameters(ycc.getSize(), Image::BGR24, Image::TOP_LEFT)) return false;
    // Adding a half makes the cast round, so 99.6 becomes 100. The clamp comes before the cast, as
    // strong colours can fall outside a byte.
    const auto toByte = [](float value) {
        return static_cast<unsigned char>(std::clamp(value + 0.5f, 0.0f, 255.0f));
    };
    const unsigned int width = ycc.getWidth();
    const unsigned int shift = shiftX(ycc, 1);
    for (unsigned int y = 0; y < ycc.getHeight(); ++y) {
        const unsigned char* luma = rowOf(ycc, 0, y);
        const unsigned char* blue = rowOf(ycc, 1, y >> shiftY(ycc, 1));
        const unsigned char* red = rowOf(ycc, 2, y >> shiftY(ycc, 2));
        unsigned char* out = rowOf(bgr, 0, y);
        for (unsigned int x = 0; x < width; ++x) {
            // Chroma of 128 is neutral, so with both at 128 the three outputs equal the luma.
            const float cb = blue[x >> shift] - 128.0f;
            const float cr = red[x >> shift] - 128.0f;
            *out++ = toByte(luma[x] + 1.772f * cb);
            *out++ = toByte(luma[x] - 0.344136f * cb - 0.714136f * cr);
            *out++ = toByte(luma[x] + 1.402f * cr);
        }
    }
    return true;
}

}  // namespace quarnel::plugins
