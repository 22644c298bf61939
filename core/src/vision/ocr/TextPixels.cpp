#include "core/src/vision/ocr/TextPixels.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "core/src/image/Planes.h"

namespace quarnel::vision::ocr {
namespace {

/// The same for coloured text in a packed frame as in the luma of a video.
unsigned char lumaOf(const unsigned char* pixel, const Image& frame) {
    if (frame.getBytesPerPixel() == 1) return *pixel;
    const unsigned int weighted = 299 * pixel[frame.getRedOffset()] +
                                  587 * pixel[frame.getGreenOffset()] +
                                  114 * pixel[frame.getBlueOffset()];
    return static_cast<unsigned char>(weighted / 1000);
}

}  // namespace

bool Region::isInside(const Image& frame) const {
    return std::uint64_t{x} + width <= frame.getWidth() &&
           std::uint64_t{y} + height <= frame.getHeight();
}

std::vector<unsigned char> Region::getLuma(const Image& frame) const {
    const bool isUpright = frame.getOrigin() == Image::TOP_LEFT;
    const std::size_t pixelBytes = frame.getBytesPerPixel();
    std::vector<unsigned char> values(std::size_t{width} * height);
    auto value = values.begin();
    for (unsigned int row = 0; row < height; ++row) {
        const unsigned char* pixel =
            planes::at(frame, x, isUpright ? y + row : frame.getHeight() - 1 - y - row);
        for (unsigned int column = 0; column < width; ++column, pixel += pixelBytes) {
            *value++ = lumaOf(pixel, frame);
        }
    }
    return values;
}

std::vector<unsigned int> colsumThreshold(const Image& frame, const Region& region,
                                          const TextPixels& text) {
    if (!region.isInside(frame)) return {};
    std::vector<unsigned int> sums(region.width);
    std::size_t i = 0;
    for (const unsigned int value : region.getLuma(frame)) {
        sums[i++ % region.width] += (text.isBright ? value : 255 - value) >= text.threshold;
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
