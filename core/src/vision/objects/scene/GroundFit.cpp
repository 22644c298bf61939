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

/// The shift, the growth, the turn, the stretch, the shear, two slants, and the light.
constexpr int kFreedoms = 9;
constexpr int kFirstSlant = 4;
/// In pixels at the picture's corners: how far perspective changes from frame to frame.
constexpr double kUsualSlant = 0.5;
/// In a row, what all freedoms change is made up of so few terms.
constexpr int kRowTerms = 6;

/// `v` is the row's distance from the middle.
void addRow(cv::Matx<double, kFreedoms, kFreedoms + 1>& sums,
            const float (&row)[kRowTerms][kRowTerms + 1], double v) {
    // Of the slopes across and down, those times u, u * u times the one across, and 1.
    const double parts[] = {1,  0,     0, 0, 0, 0,  //
                            0,  1,     0, 0, 0, 0,  //
                            0,  v,     1, 0, 0, 0,  //
                            -v, 0,     0, 1, 0, 0,  //
                            0,  -v,    1, 0, 0, 0,  //
                            v,  0,     0, 1, 0, 0,  //
                            0,  0,     0, v, 1, 0,  //
                            0,  v * v, v, 0, 0, 0,  //
                            0,  0,     0, 0, 0, 1};
    const cv::Matx<double, kFreedoms, kRowTerms> freedoms(parts);
    cv::Matx<double, kRowTerms, kRowTerms> products;
    cv::Vec<double, kRowTerms> misses;
    for (int a = 0; a < kRowTerms; ++a) {
        for (int b = 0; b < kRowTerms; ++b) products(a, b) = row[std::min(a, b)][std::max(a, b)];
        misses[a] = row[a][kRowTerms];
    }
    const cv::Matx<double, kFreedoms, kFreedoms> normal = freedoms * products * freedoms.t();
    const cv::Vec<double, kFreedoms> slope = freedoms * misses;
    for (int a = 0; a < kFreedoms; ++a) {
        for (int b = 0; b < kFreedoms; ++b) sums(a, b) += normal(a, b);
        sums(a, kFreedoms) += slope[a];
    }
}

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
    const int rowStep = std::max(1, pixels.rows / kLeastRows);
    const cv::Matx33d toChosenRows(1, 0, 0, 0, 1.0 / rowStep, 0, 0, 0, 1);
    const cv::Size chosenRows(pixels.cols, 1 + (pixels.rows - 1) / rowStep);
    cv::erode(seen, _inside, cv::Mat(), cv::Point(-1, -1), 1, cv::BORDER_CONSTANT, 0);
    cv::Sobel(ground, _across, CV_32F, 1, 0, 3, 0.125);
    cv::Sobel(ground, _down, CV_32F, 0, 1, 3, 0.125);

    const double middleX = (pixels.cols - 1) / 2.0, middleY = (pixels.rows - 1) / 2.0;
    const double reach = std::max(1.0, std::hypot(middleX, middleY));
    const cv::Matx33d toMiddle(1 / reach, 0, -middleX / reach, 0, 1 / reach, -middleY / reach,  //
                               0, 0, 1);
    cv::Matx33d fit = cv::Matx33d::eye();
    auto [light, spread] = compare(pixels);
    for (int i = 0; i < kMostSteps; ++i) {
        cv::warpPerspective(pixels, _moved, toChosenRows * fit, chosenRows, cv::INTER_LINEAR,
                            cv::BORDER_REPLICATE);
        const float calm = 1 / static_cast<float>(9 * spread * spread);
        cv::Matx<double, kFreedoms, kFreedoms + 1> sums;
        double squares = 0;
        for (int y = 0; y < pixels.rows; y += rowStep) {
            const unsigned char* now = _moved.ptr(y / rowStep);
            const unsigned char* inside = _inside[y];
            float row[kRowTerms][kRowTerms + 1] = {};
            float rowSquares = 0;
            for (int x = 0; x < pixels.cols; ++x) {
                const float u = static_cast<float>((x - middleX) / reach);
                const float miss = now[x] - ground(y, x) - static_cast<float>(light);
                const float part = std::max(0.F, 1 - miss * miss * calm);
                const float weight = inside[x] ? part * part : 0;
                const float dx = _across(y, x), dy = _down(y, x);
                const float terms[] = {dx, dy, u * dx, u * dy, u * u * dx, 1};
                for (int a = 0; a < kRowTerms; ++a) {
                    const float weighted = weight * terms[a];
                    for (int b = a; b < kRowTerms; ++b) row[a][b] += weighted * terms[b];
                    row[a][kRowTerms] += weighted * miss;
                }
                rowSquares += weight * miss * miss;
            }
            addRow(sums, row, (y - middleY) / reach);
            squares += rowSquares;
        }
        const double count = sums(kFreedoms - 1, kFreedoms - 1);
        if (!(count > 0)) break;
        spread = std::max(kLeastSpread, std::sqrt(squares / count));

        // Where the ground doesn't tell a slant, there is none.
        const double stiffness = spread * spread / (kUsualSlant * kUsualSlant);
        cv::Matx<double, kFreedoms, kFreedoms> normal = sums.get_minor<kFreedoms, kFreedoms>(0, 0);
        for (int a = kFirstSlant; a < kFreedoms - 1; ++a) normal(a, a) += stiffness;
        const auto change = normal.solve(sums.col(kFreedoms), cv::DECOMP_SVD);
        // By how many pixels a point moves that is `reach` from the middle.
        const double growth = change(2), turn = change(3), stretch = change(4), shear = change(5);
        const cv::Matx33d inReaches(1 + (growth + stretch) / reach, (shear - turn) / reach,
                                    change(0) / reach, (shear + turn) / reach,
                                    1 + (growth - stretch) / reach, change(1) / reach,
                                    -change(6) / reach, -change(7) / reach, 1);
        const cv::Matx33d step = toMiddle.inv() * inReaches * toMiddle;
        fit = step * fit;
        light += change(kFreedoms - 1);
        if (distance(step, cv::Matx33d::eye(), pixels.size()) < kPrecision) break;
    }
    return fit * (1 / fit(2, 2));
}

cv::Point2d moved(const cv::Matx33d& transform, const cv::Point2d& point) {
    const cv::Vec3d place = transform * cv::Vec3d(point.x, point.y, 1);
    return {place[0] / place[2], place[1] / place[2]};
}

double distance(const cv::Matx33d& first, const cv::Matx33d& second, const cv::Size& frame) {
    double most = 0;
    for (const double x : {0, frame.width - 1}) {
        for (const double y : {0, frame.height - 1}) {
            most = std::max(most, cv::norm(moved(second, {x, y}) - moved(first, {x, y})));
        }
    }
    return most;
}

}  // namespace quarnel::vision::objects
