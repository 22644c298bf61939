// tmv_msac_H against OpenCV's RANSAC, on matches with 40% outliers and 0.5 px of noise.

#include <opencv2/calib3d.hpp>

#include "benchmarks/support/Bench.h"
#include "libs/multiview/estimation/tmv_msac.h"
#include "tests/support/multiview/TwoViews.h"

namespace {

using quarnel::test::PlanarMatches;

// The scene count is also the divisor in meanCornerError and in the report.
constexpr int kScenes = 50, kMatches = 1000;
constexpr double kNoise = 0.5, kConfidence = 0.9999;
/// In pixels; the default of OpenCV.
constexpr double kPeerThreshold = 3;

tnl_matrix_3x3 ours(const PlanarMatches& m) {
    tmv_msac_H msac;
    msac.set_correspondences(m.first, m.second);
    // The Sampson error shares a displacement between both images, so it is half the square.
    msac.set_threshold(kPeerThreshold * kPeerThreshold / 2);
    msac.set_confidence(kConfidence);
    // The settings must all be in place before run, and the model is read only after it.
    msac.set_refine(true);
    msac.run();
    return msac.model();
}

tnl_matrix_3x3 peer(const PlanarMatches& m) {
    std::vector<cv::Point2d> first, second;
    // Takes x and y as pixels without dividing by the third coordinate, which therefore has to be
    // 1.
    for (const tnl_vector_3& x : m.first) first.emplace_back(x.x(), x.y());
    for (const tnl_vector_3& x : m.second) second.emplace_back(x.x(), x.y());
    // Allows at most 1000 iterations, and asks for no inlier mask.
    const cv::Mat H = cv::findHomography(first, second, cv::RANSAC, kPeerThreshold, cv::noArray(),
                                         1000, kConfidence);
    // Reads the nine doubles in OpenCV's row order. The result is returned by value, so it does
    // not depend on H, which ends here.
    return tnl_matrix_3x3::Map(H.ptr<double>());
}

// Expects exactly kScenes scenes, as it divides by that constant.
double meanCornerError(const std::vector<PlanarMatches>& scenes, auto estimate) {
    double sum = 0;
    for (const PlanarMatches& m : scenes) sum += m.cornerError(estimate(m));
    return sum / kScenes;
}

}  // namespace

int main() {
    cv::setNumThreads(1);
    // The last row is not (0, 0, 1), so the mapping has true perspective: at (1000, 0) the divisor
    // is 1.1.
    const tnl_matrix_3x3 H{{0.9, -0.2, 40}, {0.15, 1.1, -25}, {1e-4, -5e-5, 1}};
    std::vector<PlanarMatches> scenes;
    // Each scene's index is its seed, so every run sees the same matches.
    for (int seed = 0; seed < kScenes; ++seed) scenes.emplace_back(seed, kMatches, H, kNoise, 4);

    double ourError = 0, peerError = 0;
    // Measuring the corner error is inside the timed work, but it is the same for both sides.
    const auto timing = quarnel::bench::compare([&] { ourError = meanCornerError(scenes, ours); },
                                                [&] { peerError = meanCornerError(scenes, peer); });
    quarnel::bench::report(
        "msac", timing.ratio(),
        "%d matches: %.2f ms and %.3f px at the worst corner, OpenCV %.2f ms and "
        "%.3f px",
        kMatches, 1e3 * timing.ours / kScenes, ourError, 1e3 * timing.peer / kScenes, peerError);
}
