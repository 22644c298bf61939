/*
 * Writes an image plane by plane and row by row, after converting it to YUV420 if it has another
 * color space.
 */
#include "Output.h"

using namespace quarnel;

bool writeRaw(std::ostream& out, const Image& image) {
    if (image.getColorSpace() != Image::YUV420) {
        Image converted;
        return image.convert(converted, Image::YUV420) && writeRaw(out, converted);
    }
    for (unsigned int plane = 0; plane < image.getNumberOfPlanes(); ++plane) {
        // The planes after the first have half the width and height: 640 x 480 gives 480 rows of
        // 640 bytes, then 240 rows of 320 for each further plane.
        const unsigned int subsampling = plane == 0 ? 1 : 2;
        const auto* row = reinterpret_cast<const char*>(image.getBaseAddress(plane));
        for (unsigned int y = 0; y < image.getHeight(); y += subsampling) {
            out.write(row, image.getWidth() / subsampling);
            // The stride may exceed the bytes written, which is how padding is skipped.
            row += image.getStride(plane);
        }
    }
    return out.flush().good();
}
