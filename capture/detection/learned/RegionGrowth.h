#pragma once

#include <opencv2/core.hpp>

namespace Blob {

/// A marker's pixels, as found by `GrowRegion`.
struct GrownRegion {
    cv::Mat1b mask;        ///< Non-zero inside.
    int threshold = 0;     ///< The grey level of the edge; 0 when none was found.
    double edgeScore = 0;  ///< Minus ten times the mean gradient there; 0 when none was found.
};

/// Grows a region from the middle of a blurred image, darkest (or brightest) pixel first, until
/// the gradient along its boundary weakens, and cuts it at the grey level where that was strongest.
GrownRegion GrowRegion(const cv::Mat1b& blurred, bool isBlack);

}  // namespace Blob
