/*
 * Lists the scales at which a fixed window covers the wanted sizes, shrinks the image to one of
 * them, picks the windows with contrast in a row and turns a window into 241 numbers.
 * ListWindowScales and ScaleImage share one rounding of the size, so a scale listed for an image
 * yields a copy larger than a window.
 */
#include "capture/detection/learned/Windows.h"

#include <algorithm>
#include <opencv2/imgproc.hpp>

namespace Blob {
namespace {

cv::Size ScaledSize(const cv::Mat& image, double factor) {
    return {cvRound(image.cols * (1 / factor)), cvRound(image.rows * (1 / factor))};
}

}  // namespace

std::vector<WindowScale> ListWindowScales(const cv::Mat& image, double ratio, int minSide,
                                          int maxSide) {
    std::vector<WindowScale> scales;
    // With ratio 2 and limits 16 to 60 the sides run 11, 22, 44, 88: the first is skipped and the
    // last ends the loop.
    for (double factor = 1; ratio > 1; factor *= ratio) {
        const cv::Size size = ScaledSize(image, factor);
        if (std::min(size.width, size.height) <= kWindowSide) break;
        const int side = cvRound(kWindowSide * factor);
        if (side > maxSide) break;
        if (side >= minSide) scales.push_back({factor, side});
    }
    return scales;
}

cv::Mat ScaleImage(const cv::Mat& image, const WindowScale& scale, cv::Mat& buffer) {
    const cv::Size size = ScaledSize(image, scale.factor);
    if (buffer.total() < static_cast<std::size_t>(size.area())) buffer.create(size, CV_8UC1);
    // The view does not own its pixels: it holds only until the buffer is freed, reallocated or
    // filled with another scale.
    cv::Mat scaled(size, CV_8UC1, buffer.data);
    cv::resize(image, scaled, size, 0, 0, cv::INTER_LINEAR);
    return scaled;
}

void FindContrastingWindows(const cv::Mat& scaled, int y, bool isBlack, std::vector<int>& columns) {
    const BorderTest test{.darkCentre = isBlack, .margin = 4, .allowedInAll = 5};
    test.ScanRow(scaled.ptr(y), static_cast<std::ptrdiff_t>(scaled.step), scaled.cols - kWindowSide,
                 columns);
}

void ExtractWindowFeatures(const cv::Mat& scaled, int x, int y, WindowFeatures& features) {
    constexpr int kPixels = kWindowSide * kWindowSide;
    constexpr int kMiddle = kPixels / 2;
    std::array<std::uint8_t, kPixels> window;
    for (int row = 0; row < kWindowSide; ++row) {
        std::copy_n(scaled.ptr(y + row) + x, kWindowSide, &window[row * kWindowSide]);
    }
    float* const pixels = &features[kPixels - 1];
    std::ranges::copy(window, pixels);

    // The centre's own difference would be 0 in every window and is left out. The differences fill
    // 0 to 59 and 60 to 119, just before the pixels at 120 to 240.
    const auto belowCentre = [centre = pixels[kMiddle]](float pixel) { return centre - pixel; };
    std::transform(pixels, pixels + kMiddle, &features[0], belowCentre);
    std::transform(pixels + kMiddle + 1, pixels + kPixels, &features[kMiddle], belowCentre);
}

}  // namespace Blob
