/*
 * Takes inliers out of the mask that lie far from the centre of the inliers, where near misses are
 * as many as they. Distance is built from the inliers in the first picture, then the far matches
 * are gathered and walked from the farthest inwards. The lists must not be empty, and the mask
 * changes only at the end, so all measures refer to the inliers as given.
 */
#include "libs/multiview/estimation/tmv_drop_strays_H.h"

#include <Eigen/LU>
#include <algorithm>
#include <functional>
#include <utility>

#include "libs/multiview/tmv_sampson_metrics.h"

namespace {

/// How far a place lies from the centre of others, in their standard deviations that way, squared.
class Distance {
public:
    Distance(tmv_points_2d points, const std::vector<bool>& mask) {
        // Sums are taken from a nearby origin, since squares of large coordinates would lose the
        // digits that the covariance needs.
        const tnl_vector_2 origin = points.front();
        tnl_vector_2 sum = tnl_vector_2::Zero();
        tnl_matrix_2x2 squares = tnl_matrix_2x2::Zero();
        double size = 0;
        for (std::size_t i = 0; i < points.size(); ++i) {
            if (!mask[i]) continue;
            const tnl_vector_2 place = points[i] - origin;
            sum += place;
            squares += place * place.transpose();
            ++size;
        }
        const tnl_vector_2 mean = sum / size;
        _centre = origin + mean;
        // The inverse covariance. With a deviation of 10 along x and none shared with y, a place
        // 40 off along x gets 1600 / 100 = 16.
        _scale = (squares / size - mean * mean.transpose()).inverse();
    }

    double operator()(const tnl_vector_2& place) const {
        const tnl_vector_2 offset = place - _centre;
        return offset.dot(_scale * offset);
    }

private:
    tnl_vector_2 _centre;
    tnl_matrix_2x2 _scale;
};

}  // namespace

bool tmv_drop_strays_H(tmv_points_2d points1, tmv_points_2d points2,
                       std::span<const double> weights, const tnl_matrix_3x3& H,
                       std::vector<bool>& inliers) {
    constexpr double kFar = 9;       // Three standard deviations.
    constexpr double kNearMiss = 9;  // Of an inlier's largest squared error.
    const Distance distance(points1, inliers);
    std::vector<std::pair<double, std::size_t>> far;
    bool hasInliers = false;
    for (std::size_t i = 0; i < inliers.size(); ++i) {
        const double squared = distance(points1[i]);
        // Written so that a NaN, as when no inlier gave a mean, does not count as far.
        if (!(squared > kFar)) continue;
        far.emplace_back(squared, i);
        hasInliers |= inliers[i];
    }
    if (!hasInliers) return false;

    const tmv_H_sampson_metric metric(H);
    const auto errorOf = [&](std::size_t i) {
        return weights[i] * metric.euclidean_error(points1[i], points2[i]);
    };
    double largest = 0;
    for (std::size_t i = 0; i < inliers.size(); ++i) {
        if (inliers[i]) largest = std::max(largest, errorOf(i));
    }
    // From the farthest on, up to the last of which as many miss as agree.
    std::ranges::sort(far, std::greater());
    auto end = far.begin();
    int surplus = 0;
    for (auto match = far.begin(); match != far.end(); ++match) {
        const std::size_t i = match->second;
        // Matches with far larger errors are plain mismatches and say nothing about H here.
        if (!(errorOf(i) < kNearMiss * largest)) continue;
        surplus += inliers[i] ? 1 : -1;
        // For miss, agree, agree, agree the surplus runs -1, 0, 1, 2. The end stays behind the
        // second, so one inlier is dropped and two are kept.
        if (surplus <= 0) end = match + 1;
    }
    bool found = false;
    for (auto match = far.begin(); match != end; ++match) {
        // The range also holds matches that were no inliers, so this tells whether the mask really
        // changed.
        found |= inliers[match->second];
        inliers[match->second] = false;
    }
    return found;
}
