/*
 * Corrects the brightness of images in place, and sums up that correction as a table of levels.
 * Without falloff a plain gain table is enough; otherwise evenOut scales each pixel by its
 * distance from the middle. As that gives no single result for a level, findEvenLevels runs
 * evenOut on a copy of the thumbnail and compares the sorted pixels before and after.
 */
#include "core/src/vision/mosaic/still/output/Brightness.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace quarnel::vision::sim {
namespace {

template <class Image>
constexpr bool kIsColour = std::is_same_v<Image, tic_colour_image>;
template <class Image>
constexpr bool kHasByteSamples = sizeof(typename Image::value_type) == 1;

template <class Image>
void applyGain(Image& image, double gain) {
    if (gain == 1) return;
    const tic_lut table = tic_gain_offset_lut(gain, 0);
    if constexpr (kIsColour<Image>) {
        tic_apply_lut_8u_C3(table, image, image, image.bounds());
    } else if constexpr (kHasByteSamples<Image>) {
        tic_apply_lut_8u_C1(table, image, image, image.bounds());
    }
}

}  // namespace

template <class Image>
void evenOut(Image& image, const Falloff& falloff, double gain) {
    if (falloff == Falloff()) return applyGain(image, gain);
    if constexpr (kHasByteSamples<Image>) {
        // The factors are tabulated over the squared distance from the middle, from 0 there to 1
        // at the corners, which spares an exponential and a square root for each pixel.
        constexpr int kSteps = 1024;
        std::array<float, kSteps + 1> factors;
        for (int i = 0; i <= kSteps; ++i) {
            factors[i] = static_cast<float>(gain * std::exp(falloff.getLoss(1.0 * i / kSteps)));
        }
        const auto square = [](float value) { return value * value; };
        const float middleX = 0.5f * static_cast<float>(image.width() - 1);
        const float middleY = 0.5f * static_cast<float>(image.height() - 1);
        // The lower bound of 1 avoids a division by zero for an image of a single pixel.
        const float toStep = kSteps / std::max(square(middleX) + square(middleY), 1.0f);
        constexpr int kChannels = kIsColour<Image> ? 3 : 1;
        for (int y = 0; y < image.height(); ++y) {
            const float dy = square(static_cast<float>(y) - middleY);
            for (int x = 0; x < image.width(); ++x) {
                const float step = (square(static_cast<float>(x) - middleX) + dy) * toStep;
                // Rounding may take a corner past the last step, hence the limit.
                const float factor = factors[std::min(static_cast<int>(step), kSteps)];
                for (int c = 0; c < kChannels; ++c) {
                    // Adding 0.5 makes the truncating cast round. The level is capped before the
                    // cast, as a float beyond the range of the type has no defined result.
                    const float level = static_cast<float>(image(x, y, c)) * factor + 0.5f;
                    image(x, y, c) = static_cast<unsigned char>(std::min(level, 255.0f));
                }
            }
        }
    }
}

// The template is defined in this source file, so other image types need a line here to link.
template void evenOut(tic_grey_image&, const Falloff&, double);
template void evenOut(tic_colour_image&, const Falloff&, double);
template void evenOut(tic_ushort_image&, const Falloff&, double);

tic_lut findEvenLevels(const tic_grey_image& thumbnail, const Falloff& falloff, double gain) {
    tic_lut levels = tic_gain_offset_lut(gain, 0);
    if (falloff == Falloff() || thumbnail.empty()) return levels;
    const auto sorted = [](const tic_grey_image& image) {
        std::vector<unsigned char> pixels;
        for (int y = 0; y < image.height(); ++y) {
            pixels.insert(pixels.end(), image.row(y), image.row(y) + image.width());
        }
        std::ranges::sort(pixels);
        return pixels;
    };
    tic_grey_image even = thumbnail.clone();
    evenOut(even, falloff, gain);
    const std::vector<unsigned char> before = sorted(thumbnail), after = sorted(even);
    for (std::size_t level = 0; level < levels.size(); ++level) {
        const auto [first, last] = std::ranges::equal_range(before, level);
        // The middle rank of the pixels with this level. If 10, 10, 20, 20 become 12, 14, 24, 26,
        // then level 10 has ranks 0 to 2, the middle is 1, and it maps to 14. A level above all
        // pixels gets a rank past the end, which is then limited to the last.
        const auto place = (first - before.begin() + last - before.begin()) / 2;
        const std::ptrdiff_t end = std::ssize(after) - 1;
        // The plain gain is the lower bound, which also covers levels that the thumbnail lacks.
        levels[level] = std::max(levels[level], after[std::min(place, end)]);
    }
    return levels;
}

}  // namespace quarnel::vision::sim
