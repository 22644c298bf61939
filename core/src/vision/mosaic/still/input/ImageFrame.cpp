/*
 * Fits images of differing size and orientation into one shared frame, using a single scale for
 * each image, the ratio of the longer sides, from which the other methods work.
 */
#include "core/src/vision/mosaic/still/input/ImageFrame.h"

#include <cmath>

namespace quarnel::vision::sim {

double ImageFrame::getScale(const ImageSize& image) const {
    return static_cast<double>(getLongerSide()) / image.getLongerSide();
}

ImageSize ImageFrame::scale(const ImageSize& image) const {
    const auto scaled = [scale = getScale(image)](int side) {
        return std::max(static_cast<int>(std::lround(side * scale)), 1);
    };
    return {scaled(image.width), scaled(image.height)};
}

tnl_matrix_3x3 ImageFrame::place(const ImageSize& image) const {
    const double s = getScale(image);
    // Pixel centres have whole coordinates, so a row's middle is (width - 1) / 2. From 2000 to
    // 4000 wide, s is 2 and the shift 0.5.
    return tnl_matrix_3x3{{s, 0, (width - 1 - s * (image.width - 1)) / 2},
                          {0, s, (height - 1 - s * (image.height - 1)) / 2},
                          {0, 0, 1}};
}

// An upright image 3000 wide in a frame of 4000 x 3000 gets 0.75 squared, or 0.5625, of the
// coefficient.
double ImageFrame::toRadialCoefficientOf(const ImageSize& image, double coefficient) const {
    return coefficient * std::pow(getScale(image) * image.width / width, 2);
}

}  // namespace quarnel::vision::sim
