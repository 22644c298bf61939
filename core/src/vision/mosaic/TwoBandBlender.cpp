/*
 * Blends overlapping pictures into a tile in two bands, so that brightness passes smoothly between
 * them while detail is not blurred by averaging. splitBands parts a picture into a blurred band
 * and the detail left over. For each picture, add warps both bands and the weights into the tile,
 * sums the low band by weight and keeps the detail of the picture that weighs most at a pixel.
 * Until compose joins the bands, the tile holds detail in place of finished pixels, so compose
 * comes after the last add and once for each area.
 */
#include "core/src/vision/mosaic/TwoBandBlender.h"

#include <algorithm>
#include <limits>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "libs/imagecore/primitives/Views.h"

namespace quarnel::vision::mosaic {
namespace {

using imagecore::Interpolation;
using imagecore::Projection;
using imagecore::WarpResult;
using Box = tic_rectangle<int>;

// Halves the picture levels - 1 times and enlarges it again. It takes at least one level, and with
// just one it writes nothing to blurred.
void blur(const cv::Mat& image, int levels, const cv::Mat& blurred) {
    std::vector<cv::Mat> pyramid(levels);
    pyramid[0] = image;
    for (int i = 1; i < levels; ++i) cv::pyrDown(pyramid[i - 1], pyramid[i]);
    // The last enlargement thus writes straight into the caller's memory, and the source picture
    // stays as it is.
    pyramid[0] = blurred;
    for (int i = levels - 1; i > 0; --i) {
        // The size must be given, as odd ones are rounded up on the way down: 5 shrinks to 3,
        // which would grow to 6.
        cv::pyrUp(pyramid[i], pyramid[i - 1], pyramid[i - 1].size());
    }
}

template <class Sample>
void subtractRow(const Sample* image, const Sample* low, Sample* high, int count, int offset) {
    for (int i = 0; i < count; ++i) {
        // Detail has a sign, so it is stored around offset. With 128, a pixel of 100 over a low of
        // 110 gives 118, while 250 over 50 gives 328 and is cut to 255.
        high[i] = static_cast<Sample>(std::clamp(image[i] - low[i] + offset, 0, 2 * offset - 1));
    }
}

/// 1 at the middle and 0 at the start.
float parabola(int position, int extent) {
    // At least 1, so that an extent of 1 does not divide by zero.
    const auto half = static_cast<float>(std::max(extent / 2, 1));
    const float offset = (static_cast<float>(position) - half) / half;
    return 1 - offset * offset;
}

// Moves the target of a row-major projection. The shift is multiplied by the bottom row because
// the division by it comes later: with a divisor of 2, 10 leads to 5, and a shift of 3 makes it 16
// / 2 = 8.
Projection shifted(Projection map, int dx, int dy) {
    for (int column = 0; column < 3; ++column) {
        map[column] += dx * map[6 + column];
        map[3 + column] += dy * map[6 + column];
    }
    return map;
}

}  // namespace

// The bands are built in the memory of spare, which saves allocating them anew for each picture.
template <class Image>
Bands<Image> splitBands(const Image& image, int levels, Bands<Image> spare) {
    Bands<Image> bands = std::move(spare);
    bands.low.resize(image.width(), image.height());
    bands.high.resize(image.width(), image.height());
    if (levels > 1 && !image.empty()) {
        blur(tic_ipp::mat(image), levels, tic_ipp::mat(bands.low));
    } else {
        // The low band is then the whole picture, and the high band holds kNoDetail throughout.
        image.copy_to(bands.low);
    }
    const int count = image.width() * tic_elements_per_pixel(image.format());
    for (int y = 0; y < image.height(); ++y) {
        subtractRow(image.row(y), bands.low.row(y), bands.high.row(y), count, bands.kNoDetail);
    }
    return bands;
}

template <class Image>
void smoothForReduction(Image& image, double reduction, Image spare) {
    // Of the larger pixels. It comes close to their mean, whose deviation is 0.29, without its
    // edges.
    constexpr double kDeviation = 0.35;
    // Variances add up, so the 1 stands for the extent that a pixel already has. A reduction of 2
    // gives 0.61; one of 1.2 gives 0.23 and leaves the image alone. Enlargements count as 0.
    const double sigma = kDeviation * std::sqrt(std::max(reduction * reduction - 1, 0.0));
    constexpr double kLeast = 0.25;  // below which hardly anything changes
    if (sigma < kLeast || image.empty()) return;
    // In place, OpenCV would copy the image first.
    const Image sharp = std::exchange(image, std::move(spare));
    image.resize(sharp.width(), sharp.height());
    cv::GaussianBlur(tic_ipp::mat(sharp), tic_ipp::mat(image), {}, sigma);
}

// Weights fall from least + range in the middle to least at the first row and column. The sum must
// fit 8 bits, and least should exceed 0 where edge pixels are to count, since compose skips pixels
// without weight.
tic_grey_image makeCentreWeights(int width, int height, int least, int range) {
    std::vector<float> across(width);
    for (int x = 0; x < width; ++x) across[x] = parabola(x, width) * static_cast<float>(range);

    tic_grey_image weights(width, height);
    for (int y = 0; y < height; ++y) {
        std::ranges::transform(across, weights.row(y), [&, down = parabola(y, height)](float w) {
            return static_cast<std::uint8_t>(static_cast<int>(w * down) + least);
        });
    }
    return weights;
}

template <class Image>
TwoBandBlender<Image>::TwoBandBlender(const Image& tile)
    : _tile(tile),
      _bestWeights(tile.width(), tile.height()),
      _weightSums(tile.width(), tile.height()),
      _lowSums(tile.width(), tile.height()) {}

template <class Image>
WarpResult TwoBandBlender<Image>::add(const Bands<Image>& bands, const tic_grey_image& weights,
                                      const Box& sourceBox, const Box& tileBox,
                                      const Projection& sourceToTile,
                                      Interpolation weightInterpolation) {
    const Box box = Box::shared_area(tileBox, _tile.bounds());
    if (!box.valid) return WarpResult::Done;
    // The blocks cover only the part of the tile in box, so their pixel (0, 0) is the tile's (x0,
    // y0).
    const Projection sourceToBlock = shifted(sourceToTile, -box.x0, -box.y0);
    const auto warp = [&](const tic_image_base& block, const tic_image_base& source,
                          Interpolation interpolation) {
        return imagecore::warp(block, block.bounds(), source, sourceBox, sourceToBlock,
                               {interpolation});
    };

    const tic_grey_image weightBlock(box.width(), box.height());
    const Image valueBlock(box.width(), box.height());
    WarpResult result = warp(weightBlock, weights, weightInterpolation);
    if (result == WarpResult::Done) result = warp(valueBlock, bands.low, Interpolation::Linear);
    // Where this picture outweighs the earlier ones nowhere, its detail would not be used, and the
    // third warp is saved.
    if (result != WarpResult::Done || !accumulate(valueBlock, weightBlock, box)) return result;

    result = warp(valueBlock, bands.high, Interpolation::Linear);
    if (result == WarpResult::Done) selectDetail(valueBlock, weightBlock, box);
    return result;
}

// Adds to the sums and tells whether any pixel outweighs the best so far. It must run before
// selectDetail, which raises those best weights.
template <class Image>
bool TwoBandBlender<Image>::accumulate(const Image& low, const tic_grey_image& weights,
                                       const Box& box) {
    const int width = box.width();
    int outweighs = 0;
    for (int y = 0; y < box.height(); ++y) {
        const std::uint8_t* __restrict weight = weights.row(y);
        const Sample* __restrict value = low.row(y);
        const std::uint8_t* __restrict best = &_bestWeights(box.x0, box.y0 + y);
        float* __restrict weightSum = &_weightSums(box.x0, box.y0 + y);
        float* __restrict lowSum = &_lowSums(box.x0, box.y0 + y);
        for (int x = 0; x < width; ++x) {
            outweighs |= weight[x] > best[x];
            weightSum[x] += weight[x];
        }
        for (int x = 0; x < width; ++x) {
            for (int i = x * kChannels; i < (x + 1) * kChannels; ++i) {
                // Even 65535 * 255 = 16711425 fits an int and is exact as a float.
                lowSum[i] += static_cast<float>(value[i] * weight[x]);
            }
        }
    }
    return outweighs != 0;
}

template <class Image>
void TwoBandBlender<Image>::selectDetail(const Image& high, const tic_grey_image& weights,
                                         const Box& box) {
    const int width = box.width();
    for (int y = 0; y < box.height(); ++y) {
        const std::uint8_t* weight = weights.row(y);
        const Sample* value = high.row(y);
        std::uint8_t* best = &_bestWeights(box.x0, box.y0 + y);
        Sample* detail = &_tile(box.x0, box.y0 + y);
        for (int x = 0; x < width; ++x) {
            // On equal weights the earlier picture keeps its detail, and a weight of 0 is not
            // chosen.
            if (weight[x] <= best[x]) continue;
            best[x] = weight[x];
            for (int i = x * kChannels; i < (x + 1) * kChannels; ++i) detail[i] = value[i];
        }
    }
}

// The offset must be the kNoDetail with which the bands were split, or the brightness would shift.
template <class Image>
void TwoBandBlender<Image>::compose(const Box& area, int offset) {
    constexpr float kLargest = std::numeric_limits<Sample>::max();
    const Box box = Box::shared_area(area, _tile.bounds());
    for (int y = box.y0; y < box.y1; ++y) {
        const float* weightSum = _weightSums.row(y);
        const float* lowSum = _lowSums.row(y);
        Sample* pixel = _tile.row(y);
        for (int x = box.x0; x < box.x1; ++x) {
            // No picture reached this pixel; it keeps what the tile held.
            if (weightSum[x] == 0) continue;
            for (int i = x * kChannels; i < (x + 1) * kChannels; ++i) {
                // Lows of 100 and 120 with weights 200 and 50 average 26000 / 250 = 104; a detail
                // of 138 with offset 128 makes it 114. The detail comes from one picture and the
                // mean from several, so the sum can leave the range.
                const float value =
                    lowSum[i] / weightSum[x] + static_cast<float>(pixel[i] - offset);
                pixel[i] = static_cast<Sample>(std::clamp(value, 0.0F, kLargest));
            }
        }
    }
}

// The templates are defined here and not in the header, so another image type needs its own lines
// below.
template Bands<tic_grey_image> splitBands(const tic_grey_image&, int, Bands<tic_grey_image>);
template Bands<tic_colour_image> splitBands(const tic_colour_image&, int, Bands<tic_colour_image>);
template Bands<tic_ushort_image> splitBands(const tic_ushort_image&, int, Bands<tic_ushort_image>);
template void smoothForReduction(tic_grey_image&, double, tic_grey_image);
template void smoothForReduction(tic_colour_image&, double, tic_colour_image);
template void smoothForReduction(tic_ushort_image&, double, tic_ushort_image);
template class TwoBandBlender<tic_grey_image>;
template class TwoBandBlender<tic_colour_image>;
template class TwoBandBlender<tic_ushort_image>;

}  // namespace quarnel::vision::mosaic
