/*
 * Finds where text lies in a region of a frame by counting, for each column, the pixels that
 * contrast enough. `findFieldStart` narrows these counts to the first and last column with text.
 */
#include "core/src/vision/ocr/TextPixels.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "core/src/image/Planes.h"

namespace quarnel::vision::ocr {

bool Region::isInside(const Image& frame) const {
    // Adding in 64 bits keeps a large x and width from wrapping round to a small sum.
    return std::uint64_t{x} + width <= frame.getWidth() &&
           std::uint64_t{y} + height <= frame.getHeight();
}

std::vector<unsigned short> Region::getSums(const Image& frame) const {
    const bool isUpright = frame.getOrigin() == Image::TOP_LEFT;
    const std::size_t pixelBytes = frame.getBytesPerPixel();
    std::vector<unsigned short> sums(std::size_t{width} * height);
    auto sum = sums.begin();
    for (unsigned int row = 0; row < height; ++row) {
        const unsigned char* pixel =
            planes::at(frame, x, isUpright ? y + row : frame.getHeight() - 1 - y - row);
        for (unsigned int column = 0; column < width; ++column, pixel += pixelBytes) {
            // A gray value counts three times, to match the 0 to 765 of three channels.
            const int value = pixelBytes == 1 ? 3 * *pixel : pixel[0] + pixel[1] + pixel[2];
            *sum++ = static_cast<unsigned short>(value);
        }
    }
    return sums;
}

std::vector<unsigned int> colsumThreshold(const Image& frame, const Region& region,
                                          const TextPixels& text) {
    if (!region.isInside(frame)) return {};
    std::vector<unsigned int> counts(region.width);
    std::size_t i = 0;
    for (const unsigned int sum : region.getSums(frame)) {
        // Dark text is measured down from 765: at threshold 180 a sum of 90 gives 675, which
        // reaches 540 and counts.
        const std::uint64_t contrast = text.isBright ? sum : 3 * 255 - sum;
        counts[i++ % region.width] += contrast >= std::uint64_t{3} * text.threshold;
    }
    return counts;
}

unsigned int findFieldStart(unsigned int& extent, const Image& frame, const Region& region,
                            const TextPixels& text) {
    extent = 0;
    const auto sums = colsumThreshold(frame, region, text);
    if (sums.empty()) return 0;
    const auto hasText = [](unsigned int sum) { return sum != 0; };
    const auto first = std::ranges::find_if(sums, hasText);
    // Without text the start is the last column and the extent stays 0.
    if (first == sums.end()) return region.width - 1;
    const auto last = std::find_if(sums.rbegin(), sums.rend(), hasText).base() - 1;
    // The distance between the columns, not their number: text in columns 4 to 9 gives 5.
    extent = static_cast<unsigned int>(last - first);
    return static_cast<unsigned int>(first - sums.begin());
}

}  // namespace quarnel::vision::ocr
