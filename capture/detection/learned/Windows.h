#pragma once

#include <array>
#include <vector>

#include "capture/detection/common/BorderTest.h"
#include "capture/detection/learned/OpenCv.h"

// Which windows the forests are shown, and what they see of them. Detection and training share it.
namespace Blob {

inline constexpr int kFeatureCount = 2 * kWindowSide * kWindowSide - 1;
using WindowFeatures = std::array<float, kFeatureCount>;

struct WindowScale {
    double factor;  ///< Input pixels to a pixel of the scaled image.
    int side;       ///< Of a window, in input pixels.
};

/// The powers of `ratio` whose window sides lie within the limits, as far as the scaled image
/// still holds a window. None unless `ratio` is above 1.
std::vector<WindowScale> ListWindowScales(const cv::Mat& image, double ratio, int minSide,
                                          int maxSide);

/// `image` at that scale, as a view into `buffer`, which grows as needed.
cv::Mat ScaleImage(const cv::Mat& image, const WindowScale& scale, cv::Mat& buffer);

/// Replaces `columns` by those of the windows with top row `y` that are worth classifying: at most
/// five border pixels are less than five grey levels brighter (for white, darker) than the centre.
void FindContrastingWindows(const cv::Mat& scaled, int y, bool isBlack, std::vector<int>& columns);

/// The centre minus each other pixel, and then each pixel, both row by row.
void ExtractWindowFeatures(const cv::Mat& scaled, int x, int y, WindowFeatures& features);

}  // namespace Blob
