/*
 * Evens out slow brightness changes along each row, such as vertical bands. Each pixel is shifted
 * by the difference between the mean of the whole area and the mean of a window around it in its
 * row. `deband` takes the area's means before it writes a pixel, then `debandRow` handles each row
 * by itself with one shared buffer of prefix sums.
 */
#include "quarnel/vision/Debander.h"

#include <algorithm>
#include <vector>

#include "core/src/image/PlaneViews.h"
#include "core/src/vision/enhancement/Frames.h"
#include "libs/checks/Guarded.h"

namespace quarnel::vision {
namespace {

using namespace enhancement;

// A window's sum is at most 128 * 255 = 32640, which fits `Sum`. A window of more than 257 pixels
// would not.
constexpr std::size_t kWindow = 128;
constexpr std::size_t kHalfWindow = kWindow / 2;

using Levels = std::array<std::int16_t, 3>;
/// Prefix sums wrap around. The difference of two is still right, since a window's sum fits.
using Sum = std::uint16_t;

Levels roundedMeans(const Image& image, const Rectangle& region) {
    const cv::Mat pixels = planes::view(image)(planes::toRect(region));
    const cv::Scalar sums = cv::sum(pixels);
    Levels means;
    for (int c = 0; c < 3; ++c) {
        // Adding 0.5 before the cast rounds to nearest. For a grey image the last two sums are 0,
        // and `debandRow` does not read those means.
        means[c] = static_cast<std::int16_t>(sums[c] / static_cast<double>(pixels.total()) + 0.5);
    }
    return means;
}

std::uint8_t clamp(std::int16_t level) {
    return static_cast<std::uint8_t>(std::clamp<std::int16_t>(level, 0, 255));
}

/// `sums` has room for one pixel more than the row, and starts with zeros.
template <unsigned int kBytes>
void debandRow(std::uint8_t* to, const std::uint8_t* from, std::size_t width, Levels means,
               Sum* sums) {
    constexpr unsigned int kChannels = colorChannels(kBytes);
    // The row is summed completely before the first pixel is written, so `to` and `from` may be
    // the same row.
    Sum running[kChannels] = {};
    for (std::size_t x = 0; x < width; ++x) {
        for (unsigned int c = 0; c < kChannels; ++c) {
            sums[(x + 1) * kBytes + c] = running[c] += from[x * kBytes + c];
        }
    }

    const auto level = [&](std::size_t x, std::size_t first, Sum count) {
        for (unsigned int c = 0; c < kChannels; ++c) {
            const Sum sum = sums[(first + count) * kBytes + c] - sums[first * kBytes + c];
            // With a level of 100, an area mean of 120 and a window mean of 90, the result is 130.
            // The sum lies between -255 and 510, so it fits the `int16_t` that `clamp` takes.
            to[x * kBytes + c] = clamp(from[x * kBytes + c] + means[c] - sum / count);
        }
    };
    std::size_t x = 0;
    // Near the ends the window is cut off, not moved: pixel 0 averages 64 pixels, and the last
    // pixel 65. These bounds need a width of at least `kWindow`.
    for (; x < kHalfWindow; ++x) level(x, 0, x + kHalfWindow);
    for (; x < width - kHalfWindow; ++x) level(x, x - kHalfWindow, kWindow);
    for (; x < width; ++x) level(x, x - kHalfWindow, width - x + kHalfWindow);
}

}  // namespace

bool Debander::initialize() {
    _initialized = true;
    return true;
}

bool Debander::deband(Image& output, const Image& input, const Rectangle& region) {
    if (!_initialized || planes::isEmpty(input) || !planes::contains(input, region)) return false;
    // An empty region stands for the whole image.
    const Rectangle area = planes::isEmpty(region.getSize()) ? planes::bounds(input) : region;
    if (area.getWidth() < kWindow) return false;

    if (input.isYUV() && !input.convert(_converted, Image::BGR24)) return false;
    const Image& frame = input.isYUV() ? _converted : input;
    return prepareOutput(output, frame, area) && checks::guarded([&] {
               const Levels means = roundedMeans(frame, area);
               std::vector<Sum> sums((std::size_t{area.getWidth()} + 1) * frame.getBytesPerPixel());
               withPixelWidth(frame, [&](auto bytes) {
                   for (unsigned int y = 0; y < area.getHeight(); ++y) {
                       debandRow<bytes>(regionRow(output, area, y), regionRow(frame, area, y),
                                        area.getWidth(), means, sums.data());
                   }
               });
           });
}

}  // namespace quarnel::vision
