// A bilinear perspective warp of a 1920 x 1080 frame, against cv::warpPerspective on one thread.

#include "libs/imagecore/warp/Warp.h"

#include <algorithm>
#include <opencv2/imgproc.hpp>

#include "benchmarks/support/Bench.h"

namespace {

constexpr int kWidth = 1920;
constexpr int kHeight = 1080;
// Row by row. The last row makes the divisor grow from 1 at the origin to about 1.04 at the far
// corner, so the map is truly perspective and not just affine.
constexpr imagecore::Projection kProjection{1.02, 0.06, -30.3, -0.04, 1.05, 12.7, 1e-5, 2e-5, 1};

quarnel::bench::Timing measure(int channels) {
    cv::Mat source(kHeight, kWidth, CV_8UC(channels));
    // The upper bound is exclusive, so the bytes run from 0 to 255.
    cv::randu(source, cv::Scalar::all(0), cv::Scalar::all(256));
    cv::Mat destination = source.clone();
    const tic_rectangle<int> whole{0, 0, kWidth, kHeight};
    const auto imageOf = [&](const cv::Mat& pixels) {
        // A view without a copy. The row step holds because a Mat allocated in one piece has no
        // padding between rows.
        return tic_image_base::borrow(pixels.data, kWidth, kHeight, kWidth * channels, channels);
    };

    return quarnel::bench::compare(
        [&] { imagecore::warp(imageOf(destination), whole, imageOf(source), whole, kProjection); },
        [&] {
            // BORDER_TRANSPARENT leaves alone the pixels that fall outside the source.
            cv::warpPerspective(source, destination, cv::Matx33d(kProjection.data()), source.size(),
                                cv::INTER_LINEAR, cv::BORDER_TRANSPARENT);
        },
        20);
}

}  // namespace

int main() {
    // The setting holds for the whole process, so it comes before the first measurement.
    cv::setNumThreads(1);
    const auto grey = measure(1);
    const auto colour = measure(3);
    const auto alpha = measure(4);
    // The slowest format against OpenCV decides the result, so a gain in one cannot hide a loss in
    // another.
    quarnel::bench::report("warp", std::min({grey.ratio(), colour.ratio(), alpha.ratio()}),
                           "the least of grey %.2f, BGR %.2f and BGRA %.2f; BGR takes %.1f ms",
                           grey.ratio(), colour.ratio(), alpha.ratio(), colour.ours * 1e3);
}
