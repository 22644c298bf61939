/*
 * Converts whole images pixel by pixel, including sizes whose last row or column has no chroma
 * sample. The kinds of source and destination choose one of four paths: plain pixel copying, YUV
 * to colour, colour to YUV, or a change of chroma resolution between YUV spaces. The destination
 * must already have its colour space and the source's size, since nothing here allocates or
 * checks. Missing chroma is borrowed from the nearest sample or, where a plane has none, set to
 * neutral.
 */
#include "core/src/image/color/ExactConversion.h"

#include <cstring>

#include "core/src/image/Planes.h"

namespace quarnel {
namespace {

void copyPixels(Image& destination, const Image& source) {
    for (unsigned int y = 0; y < source.getHeight(); ++y) {
        for (unsigned int x = 0; x < source.getWidth(); ++x) {
            unsigned char r, g, b, a;
            source.getRGBA(x, y, r, g, b, a);
            destination.setRGBA(x, y, r, g, b, a);
        }
    }
}

void convertFromYUV(Image& destination, const Image& source) {
    for (unsigned int y = 0; y < source.getHeight(); ++y) {
        for (unsigned int x = 0; x < source.getWidth(); ++x) {
            unsigned char r, g, b;
            // Luma is read directly, as plane 0 has a sample for each pixel. Chroma goes through
            // sampleOfPixel, which clamps the position: in a YUV420 image 5 pixels wide, column 4
            // maps to 4 >> 1 = 2 and is held at column 1.
            Image::convertYUVToRGB(r, g, b, planes::row(source, y)[x],
                                   planes::sampleOfPixel(source, 1, x, y),
                                   planes::sampleOfPixel(source, 2, x, y));
            destination.setRGBA(x, y, r, g, b, 255);
        }
    }
}

// Walks over blocks of pixels that share one chroma sample, 2 by 2 for YUV420, 2 by 1 for YUV422
// and 1 by 1 for YUV444. Luma is written per pixel, chroma once per block.
void convertToYUV(Image& destination, const Image& source) {
    const planes::Subsampling shift = planes::subsampling(destination.getColorSpace(), 1);
    const unsigned int blockWidth = 1U << shift.x;
    const unsigned int blockHeight = 1U << shift.y;
    for (unsigned int top = 0; top < source.getHeight(); top += blockHeight) {
        // The limits keep an incomplete last block inside the image, so its luma is still written.
        const unsigned int bottom = std::min(top + blockHeight, source.getHeight());
        for (unsigned int left = 0; left < source.getWidth(); left += blockWidth) {
            const unsigned int right = std::min(left + blockWidth, source.getWidth());
            unsigned int sumU = 0;
            unsigned int sumV = 0;
            for (unsigned int y = top; y < bottom; ++y) {
                for (unsigned int x = left; x < right; ++x) {
                    unsigned char r, g, b, u, v;
                    source.getRGB(x, y, r, g, b);
                    Image::convertRGBToYUV(planes::row(destination, y)[x], u, v, r, g, b);
                    sumU += u;
                    sumV += v;
                }
            }
            // The odd last row or column of a wrapped image has no chroma.
            if (bottom - top == blockHeight && right - left == blockWidth) {
                // Only full blocks get here, so the pixel count is a power of two and the shift is
                // an exact division with truncation: four values adding up to 510 give 510 >> 2 =
                // 127.
                destination.setUV(left, top,
                                  static_cast<unsigned char>(sumU >> (shift.x + shift.y)),
                                  static_cast<unsigned char>(sumV >> (shift.x + shift.y)));
            }
        }
    }
}

/// Averages the source samples that the destination's sample covers.
void reduceChroma(Image& destination, const Image& source, unsigned int plane,
                  planes::Subsampling ratio) {
    const unsigned int width = planes::width(destination, plane);
    for (unsigned int y = 0; y < planes::height(destination, plane); ++y) {
        const unsigned char* upper = planes::row(source, y << ratio.y, plane);
        // With ratio.y of 0 this is the upper row again. The sums below then count it twice, which
        // the fixed shifts cancel out.
        const unsigned char* lower = planes::row(source, (y << ratio.y) + ratio.y, plane);
        unsigned char* out = planes::row(destination, y, plane);
        if (ratio.x == 0) {
            for (std::size_t x = 0; x < width; ++x) {
                out[x] = static_cast<unsigned char>((upper[x] + lower[x]) >> 1);
            }
            continue;
        }
        for (std::size_t x = 0; x < width; ++x) {
            out[x] = static_cast<unsigned char>(
                (upper[2 * x] + upper[2 * x + 1] + lower[2 * x] + lower[2 * x + 1]) >> 2);
        }
    }
}

/// Repeats each source sample over the destination's samples that it covers.
void expandChroma(Image& destination, const Image& source, unsigned int plane,
                  planes::Subsampling ratio) {
    const unsigned int sourceRows = planes::height(source, plane);
    const unsigned int width = planes::width(destination, plane);
    // The number of destination columns that source chroma reaches, or 0 if the source has no
    // chroma at all. From YUV420 to YUV444 at 5 pixels wide it is 2 << 1 = 4.
    const unsigned int covered = sourceRows == 0 ? 0 : planes::width(source, plane) << ratio.x;
    for (unsigned int y = 0; y < planes::height(destination, plane); ++y) {
        unsigned char* out = planes::row(destination, y, plane);
        if (covered == 0) {
            std::memset(out, planes::kNeutralChroma, width);
            continue;
        }
        // An odd last row has no chroma row of its own: with height 5 and two source rows, row 4
        // asks for 4 >> 1 = 2 and gets row 1.
        const unsigned char* in =
            planes::row(source, std::min(y >> ratio.y, sourceRows - 1), plane);
        if (ratio.x == 0) {
            std::memmove(out, in, width);
            continue;
        }
        for (std::size_t x = 0; x < covered / 2; ++x) out[2 * x] = out[2 * x + 1] = in[x];
        // Fills the odd last column from its neighbour, such as column 4 from column 3 at width 5.
        // At even widths it assigns the last sample to itself.
        out[width - 1] = out[covered - 1];
    }
}

void resampleChroma(Image& destination, const Image& source) {
    for (unsigned int y = 0; y < source.getHeight(); ++y) {
        std::memmove(planes::row(destination, y), planes::row(source, y), source.getWidth());
    }
    const planes::Subsampling from = planes::subsampling(source.getColorSpace(), 1);
    const planes::Subsampling to = planes::subsampling(destination.getColorSpace(), 1);
    for (const unsigned int plane : {1U, 2U}) {
        // The spaces are ordered by coarseness, since YUV420 halves both directions, YUV422 one
        // and YUV444 none. If one direction gets coarser the other never gets finer, so these
        // unsigned differences cannot wrap; equal spaces fall to expandChroma with a ratio of 0
        // and are copied.
        if (to.x > from.x || to.y > from.y) {
            reduceChroma(destination, source, plane, {to.x - from.x, to.y - from.y});
        } else {
            expandChroma(destination, source, plane, {from.x - to.x, from.y - to.y});
        }
    }
}

}  // namespace

void convertExactly(Image& destination, const Image& source) {
    // Without this, width - 1 and the clamping to the last sample would work on sizes of 0.
    if (planes::isEmpty(source)) return;
    if (source.isYUV()) {
        destination.isYUV() ? resampleChroma(destination, source)
                            : convertFromYUV(destination, source);
    } else {
        destination.isYUV() ? convertToYUV(destination, source) : copyPixels(destination, source);
    }
}

}  // namespace quarnel
