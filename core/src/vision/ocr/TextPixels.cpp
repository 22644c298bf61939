#include "core/src/vision/ocr/TextPixels.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "core/src/image/Planes.h"

namespace quarnel::vision::ocr {

bool Region::isInside(const Image& frame) const {
    return std::uint64_t{x} + width <= frame.getWidth() &&
           std::uint64_t{y} + height <= frame.getHeight();
}

const unsigned char* Region::getRow(unsigned int row, const Image& frame) const {
    const bool isUpright = frame.getOrigin() == Image::TOP_LEFT;
    return planes::at(frame, x, isUpright ? y + row : frame.getHeight() - 1 - y - row);
}

std::vector<unsigned int> colsumThreshold(const Image& frame, const Region& region,
                                          const TextPixels& text) {
    if (!region.isInside(frame)) return {};
    const std::size_t pixelBytes = frame.getBytesPerPixel();
    const unsigned int channels = pixelBytes == 1 ? 1 : 3;
    const std::uint64_t threshold = std::uint64_t{text.threshold} * channels;

    std::vector<unsigned int> sums(region.width);
    for (unsigned int row = 0; row < region.height; ++row) {
        const unsigned char* pixel = region.getRow(row, frame);
        for (unsigned int& sum : sums) {
            const unsigned int value = channels == 1 ? pixel[0] : pixel[0] + pixel[1] + pixel[2];
            sum += (text.isBright ? value : 255 * channels - value) >= threshold;
            pixel += pixelBytes;
        }
    }
    return sums;
}

unsigned int findFieldStart(unsigned int& extent, const Image& frame, const Region& region,
                            const TextPixels& text) {
    extent = 0;
    const auto sums = colsumThreshold(frame, region, text);
    if (sums.empty()) return 0;
    const auto hasText = [](unsigned int sum) { return sum != 0; };
    const auto first = std::ranges::find_if(sums, hasText);
    if (first == sums.end()) return region.width - 1;
    const auto last = std::find_if(sums.rbegin(), sums.rend(), hasText).base() - 1;
    extent = static_cast<unsigned int>(last - first);
    return static_cast<unsigned int>(first - sums.begin());
}

}  // namespace quarnel::vision::ocr
