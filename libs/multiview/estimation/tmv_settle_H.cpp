#include "libs/multiview/estimation/tmv_settle_H.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "libs/multiview/solvers/tmv_H_information.h"
#include "libs/multiview/solvers/tmv_linear_fit.h"
#include "libs/multiview/tmv_sampson_metrics.h"

namespace {

/// How far a fit follows the errors of a match at a place: not at all (0) to all the way (1).
class Leverage {
public:
    Leverage(tmv_homogeneous_points from, const tnl_matrix_3x3& H)
        : _information(from, H), _isKnown(_information.get_covariance(_covariance)) {}

    bool isKnown() const { return _isKnown; }
    double operator()(const tnl_vector_2& point) const {
        return _information.variance_at(tmv_homogenize(point), _covariance) / 2;
    }

private:
    tmv_H_information _information;
    tmv_H_information::matrix _covariance;
    bool _isKnown;
};

std::vector<tnl_vector_3> chosenFrom(tmv_points_2d points, const std::vector<bool>& mask) {
    std::vector<tnl_vector_3> chosen;
    chosen.reserve(points.size());
    for (std::size_t i = 0; i < points.size(); ++i) {
        if (mask[i]) chosen.push_back(tmv_homogenize(points[i]));
    }
    return chosen;
}

/// Below this, the others hold the fit.
constexpr double kLeastLeverage = 0.1;

/// Leverage grows outwards, so the corners around all points tell of most fits that no match bends
/// them.
bool mayBend(const Leverage& leverageAt, tmv_points_2d points) {
    tnl_vector_2 low(HUGE_VAL, HUGE_VAL), high = -low;
    for (const tnl_vector_2& point : points) {
        if (!point.allFinite()) continue;
        low = low.cwiseMin(point);
        high = high.cwiseMax(point);
    }
    const std::array corners{low, high, tnl_vector_2(low.x(), high.y()),
                             tnl_vector_2(high.x(), low.y())};
    return std::ranges::any_of(
        corners, [&](const auto& corner) { return !(leverageAt(corner) < kLeastLeverage); });
}

/// True when that changes `inliers`.
bool judgeByOthers(tmv_points_2d points1, tmv_points_2d points2, std::span<const double> weights,
                   std::vector<bool>& inliers) {
    constexpr double kRisk = 0.01;  // That any right match is taken for a mismatch.
    const std::vector<tnl_vector_3> from = chosenFrom(points1, inliers);
    const double surplus = 2.0 * from.size() - tmv_H_information::kParameters;
    tnl_matrix_3x3 H;
    if (surplus <= 2 || !tmv_H_from_matches(from, chosenFrom(points2, inliers), H)) return false;
    const Leverage leverageAt(from, H);
    if (!leverageAt.isKnown()) return false;

    const tmv_H_sampson_metric metric(H);
    std::vector<double> errors;
    double sum = 0;
    for (std::size_t i = 0; i < inliers.size(); ++i) {
        errors.push_back(weights[i] * metric.euclidean_error(points1[i], points2[i]));
        if (inliers[i]) sum += errors[i];
    }
    const double risk = kRisk / from.size();
    double worst = risk;
    std::vector<std::size_t> mismatches, missed;
    for (std::size_t i = 0; i < inliers.size(); ++i) {
        const double leverage = leverageAt(points1[i]);
        if (!(leverage >= kLeastLeverage)) continue;
        // What its error adds to the sum, or would add.
        const double own = errors[i] / (inliers[i] ? 1 - leverage : 1 + leverage);
        const double others = inliers[i] ? std::max(sum - own, 0.0) : sum;
        const double coordinates = inliers[i] ? surplus - 2 : surplus;
        // The chance that two normal errors are as large, beside those others.
        const double chance = std::pow(1 + own / others, -coordinates / 2);
        if (inliers[i] && chance < worst) {
            worst = chance;
            mismatches = {i};
        } else if (!inliers[i] && chance > risk) {
            missed.push_back(i);
        }
    }
    // One mismatch makes others of its surroundings.
    const auto& changes = mismatches.empty() ? missed : mismatches;
    for (const std::size_t i : changes) inliers[i] = !inliers[i];
    return !changes.empty();
}

}  // namespace

bool tmv_settle_H(tmv_points_2d points1, tmv_points_2d points2, std::span<const double> weights,
                  const tnl_matrix_3x3& H, std::vector<bool>& inliers) {
    constexpr int kMostRounds = 10;
    const Leverage leverageAt(chosenFrom(points1, inliers), H);
    if (leverageAt.isKnown() && !mayBend(leverageAt, points1)) return false;
    const auto before = std::ranges::count(inliers, true);
    int round = 0;
    while (round < kMostRounds && judgeByOthers(points1, points2, weights, inliers)) ++round;
    // Of mismatches alone, each round would leave fewer.
    return round > 0 && 4 * std::ranges::count(inliers, true) >= 3 * before;
}
