#include "core/src/vision/objects/scene/GroundFit.h"

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "libs/numerics/tnl_median.h"

namespace quarnel::vision::objects {
namespace {

/// In grey levels.
constexpr double kLeastSpread = 2;
/// Of a higher picture, so many rows or more are compared, evenly spread.
constexpr int kLeastRows = 200;

}  // namespace

/// By medians, as if nothing moved in the picture.
auto GroundFit::compare(const cv::Mat& pixels) const -> Difference {
    constexpr int kStep = 4;
    std::vector<float> misses;
    for (int y = 0; y < pixels.rows; y += kStep) {
        for (int x = y / kStep % kStep; x < pixels.cols; x += kStep) {
            if (_inside(y, x)) misses.push_back(pixels.at<unsigned char>(y, x) - ground(y, x));
        }
    }
    if (misses.empty()) return {0, kLeastSpread};
    const float light = tnl_median(misses);
    for (float& miss : misses) miss = std::abs(miss - light);
    return {light, std::max<double>(kLeastSpread, 1.5 * tnl_median(std::move(misses)))};
}

// Gauss and Newton's steps on the squared differences. Large ones are of what moves by itself, and
// must not count at all: the edges of vehicles are so steep that they would outweigh dull ground.
cv::Matx33d GroundFit::find(const cv::Mat& pixels) {
    constexpr int kMostSteps = 8;
    constexpr double kPrecision = 0.02;  // pixels
    constexpr int kFreedoms = 5;         // The shift, the growth, the turn and the light.
    const int rowStep = std::max(1, pixels.rows / kLeastRows);
    const cv::Matx33d toChosenRows(1, 0, 0, 0, 1.0 / rowStep, 0, 0, 0, 1);
    const cv::Size chosenRows(pixels.cols, 1 + (pixels.rows - 1) / rowStep);
    cv::erode(seen, _inside, cv::Mat(), cv::Point(-1, -1), 1, cv::BORDER_CONSTANT, 0);
    cv::Sobel(ground, _across, CV_32F, 1, 0, 3, 0.125);
    cv::Sobel(ground, _down, CV_32F, 0, 1, 3, 0.125);

    const double middleX = (pixels.cols - 1) / 2.0, middleY = (pixels.rows - 1) / 2.0;
    cv::Matx33d fit = cv::Matx33d::eye();
    auto [light, spread] = compare(pixels);
    for (int i = 0; i < kMostSteps; ++i) {
        cv::warpAffine(pixels, _moved, (toChosenRows * fit).get_minor<2, 3>(0, 0), chosenRows,
                       cv::INTER_LINEAR, cv::BORDER_REPLICATE);
        const float calm = 1 / static_cast<float>(9 * spread * spread);
        cv::Matx<double, kFreedoms, kFreedoms + 1> sums;
        double squares = 0;
        for (int y = 0; y < pixels.rows; y += rowStep) {
            const unsigned char* now = _moved.ptr(y / rowStep);
            const unsigned char* inside = _inside[y];
            const float v = static_cast<float>(y - middleY);
            float row[kFreedoms][kFreedoms + 1] = {};
            float rowSquares = 0;
            for (int x = 0; x < pixels.cols; ++x) {
                const float u = static_cast<float>(x - middleX);
                const float miss = now[x] - ground(y, x) - static_cast<float>(light);
                const float part = std::max(0.F, 1 - miss * miss * calm);
                const float weight = inside[x] ? part * part : 0;
                const float dx = _across(y, x), dy = _down(y, x);
                const float slopes[] = {dx, dy, dx * u + dy * v, dy * u - dx * v, 1};
                for (int a = 0; a < kFreedoms; ++a) {
                    const float weighted = weight * slopes[a];
                    for (int b = a; b < kFreedoms; ++b) row[a][b] += weighted * slopes[b];
                    row[a][kFreedoms] += weighted * miss;
                }
                rowSquares += weight * miss * miss;
            }
            for (int a = 0; a < kFreedoms; ++a) {
                for (int b = a; b <= kFreedoms; ++b) sums(a, b) += row[a][b];
            }
            squares += rowSquares;
        }
        const double count = sums(kFreedoms - 1, kFreedoms - 1);
        if (!(count > 0)) break;
        spread = std::max(kLeastSpread, std::sqrt(squares / count));

        cv::Matx<double, kFreedoms, kFreedoms> normal;
        cv::Vec<double, kFreedoms> slope;
        for (int a = 0; a < kFreedoms; ++a) {
            for (int b = 0; b < kFreedoms; ++b) normal(a, b) = sums(std::min(a, b), std::max(a, b));
            slope[a] = sums(a, kFreedoms);
        }
        const auto change = normal.solve(slope, cv::DECOMP_SVD);
        const double growth = change(2), turn = change(3);
        const cv::Matx33d step(1 + growth, -turn, change(0) - growth * middleX + turn * middleY,
                               turn, 1 + growth, change(1) - growth * middleY - turn * middleX,  //
                               0, 0, 1);
        fit = step * fit;
        light += change(4);
        if (distance(step, cv::Matx33d::eye(), pixels.size()) < kPrecision) break;
    }
    return fit;
}

double distance(const cv::Matx33d& first, const cv::Matx33d& second, const cv::Size& frame) {
    double most = 0;
    for (const double x : {0, frame.width - 1}) {
        for (const double y : {0, frame.height - 1}) {
            most = std::max(most, cv::norm((second - first) * cv::Vec3d(x, y, 1)));
        }
    }
    return most;
}

}  // namespace quarnel::vision::objects
