/*
 * Counts levels into one histogram per colour channel, and maps levels through one table per
 * colour channel. Both loops fetch a region's rows by `regionRow` and run inside `withPixelWidth`,
 * so the pixel stride is a compile-time constant. Alpha is neither counted nor written.
 */
#include "core/src/vision/enhancement/ColorEnhancerSupplement.h"

namespace quarnel::vision {

using namespace enhancement;

std::vector<ColorEnhancer::Histogram> ColorEnhancerSupplement::getHistogram(const Image& image,
                                                                            const Rectangle& region,
                                                                            unsigned int step) {
    std::vector<ColorEnhancer::Histogram> histograms(colorChannels(image.getBytesPerPixel()));
    const std::size_t width = region.getWidth();
    withPixelWidth(image, [&](auto bytes) {
        // `step` must be at least 1, as both loops advance by it. A step of 4 on a region of 10 by
        // 6 takes rows 0 and 4 and columns 0, 4 and 8, which is 6 pixels.
        for (unsigned int y = 0; y < region.getHeight(); y += step) {
            const std::uint8_t* row = regionRow(image, region, y);
            for (std::size_t x = 0; x < width; x += step) {
                for (unsigned int c = 0; c < colorChannels(bytes); ++c) {
                    ++histograms[c][row[x * bytes + c]];
                }
            }
        }
    });
    return histograms;
}

void ColorEnhancerSupplement::applyLookupTables(Image& output, const Image& input,
                                                const Rectangle& region,
                                                const std::vector<LookupTable>& tables) {
    withPixelWidth(input, [&](auto bytes) {
        // As locals, these are known not to be among the bytes that are written.
        const LookupTable* table = tables.data();
        const std::size_t length = std::size_t{region.getWidth()} * bytes;
        for (unsigned int y = 0; y < region.getHeight(); ++y) {
            const std::uint8_t* from = regionRow(input, region, y);
            std::uint8_t* to = regionRow(output, region, y);
            for (std::size_t i = 0; i < length; i += bytes) {
                for (unsigned int c = 0; c < colorChannels(bytes); ++c) {
                    // Each byte is read just before the same position is written, so input and
                    // output may be one image.
                    to[i + c] = table[c][from[i + c]];
                }
            }
        }
    });
}

}  // namespace quarnel::vision
