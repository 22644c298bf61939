/*
 * Fills masked pixels with a smooth continuation of their surroundings. Known pixels are averaged
 * into ever smaller pictures, along with the share of each pixel that is known, until no gap or
 * only one pixel is left. On the way back, each larger picture takes its unknown pixels from the
 * smaller one.
 */
#include "core/src/vision/mosaic/still/matching/MaskFill.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <limits>

namespace quarnel::vision::sim {
namespace {

cv::Mat1b viewOf(const tic_grey_image& image) {
    return {image.height(), image.width(), const_cast<std::uint8_t*>(image.row(0)),
            static_cast<std::size_t>(image.stride())};
}

/// Half as wide and high.
template <class Picture>
Picture halve(const Picture& picture) {
    Picture half;
    cv::resize(picture, half, {(picture.cols + 1) / 2, (picture.rows + 1) / 2}, 0, 0,
               cv::INTER_AREA);
    return half;
}

/// Each pixel's value, which it may know in part: `sums` are values times `shares`. Those of which
/// nothing is known come from a smaller picture.
cv::Mat1f complete(const cv::Mat1f& sums, const cv::Mat1f& shares) {
    cv::Mat1f values = sums / cv::max(shares, std::numeric_limits<float>::min());
    const cv::Mat1b isUnknown = shares == 0;
    // One pixel halves to one pixel again, so without the first test a fully masked image would
    // recurse without end.
    if (values.total() == 1 || cv::countNonZero(isUnknown) == 0) return values;
    cv::Mat1f around;
    cv::resize(complete(halve(sums), halve(shares)), around, values.size());
    around.copyTo(values, isUnknown);
    return values;
}

}  // namespace

tic_grey_image fillMasked(const tic_grey_image& image, const tic_grey_image& mask) {
    tic_grey_image filled = image.clone();
    const cv::Mat1b pixels = viewOf(filled);
    cv::Mat1b isMasked(pixels.size(), 0);
    const cv::Rect covered(0, 0, std::min(image.width(), mask.width()),
                           std::min(image.height(), mask.height()));
    isMasked(covered) = viewOf(mask)(covered) == 0;

    const cv::Mat1b isKnown = ~isMasked;
    // A known 200 averaged with a masked pixel gives a sum of 100 and a share of about 0.5, which
    // leads back to about 200.
    const cv::Mat1f sums = halve<cv::Mat1b>(pixels & isKnown), shares = halve(isKnown);
    cv::Mat1b around;
    cv::resize(cv::Mat1b(complete(sums, shares / 255)), around, pixels.size());
    around.copyTo(pixels, isMasked);
    return filled;
}

}  // namespace quarnel::vision::sim
