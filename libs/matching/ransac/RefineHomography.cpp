/*
 * Refines a homography by Levenberg-Marquardt over weighted Sampson residuals. The overloads
 * narrow down to one: a whole match set becomes a list of indices, the list becomes two point
 * lists with weights, and the last form fits those. The fit works on parameters built around
 * centring translations, so the matrix is converted on the way in, and converted back only once
 * the minimiser has succeeded.
 */
#include "libs/matching/ransac/RefineHomography.h"

#include <cmath>
#include <numeric>

#include "libs/checks/Check.h"
#include "libs/multiview/estimation/tmv_fit_H_sampson.h"

namespace Tessel {

namespace {

using Points = std::vector<tnl_vector_2>;

/// The Sampson residuals of a homography, weighted pair by pair.
class LSQFunc : public tmv_H_cost_function<tmv_H_sampson_metric> {
public:
    LSQFunc(tmv_homogeneous_points a, tmv_homogeneous_points b, std::span<const double> weights,
            const tmv_H_parameterization& parameterization)
        : tmv_H_cost_function(a, b, parameterization), _weights(weights) {}

    // Pair i owns the four residuals from 4i on, so pair 2 scales entries 8 to 11. The weight
    // multiplies the residual, hence it enters the minimised sum of squares as its square.
    void f(const tnl_vector& x, tnl_vector& residuals) override {
        tmv_H_cost_function::f(x, residuals);
        for (std::size_t i = 0; i < _weights.size(); ++i) {
            residuals.segment<4>(4 * i) *= _weights[i];
        }
    }

    double rms(const tnl_vector& x) {
        tnl_vector residuals(n_residuals());
        f(x, residuals);
        return std::sqrt(residuals.squaredNorm() / n_residuals());
    }

private:
    // A view, not a copy: the caller's weights must outlive this object.
    std::span<const double> _weights;
};

/// The translation that takes the points' mean to the origin.
tnl_matrix_3x3 centring(const Points& points) {
    tnl_matrix_3x3 T = tnl_matrix_3x3::Identity();
    for (const tnl_vector_2& point : points) T.topRightCorner<2, 1>() -= point / points.size();
    return T;
}

std::vector<tnl_vector_3> homogeneous(const Points& points) {
    std::vector<tnl_vector_3> result;
    for (const tnl_vector_2& point : points) result.push_back(tmv_homogenize(point));
    return result;
}

}  // namespace

bool RefineHomography(const Points& x1, const Points& x2, const std::vector<double>& weights,
                      tnl_matrix_3x3& H, double& rms) {
    // Set before the checks, so that the early returns below report an infinite error. Empty input
    // is an ordinary failure and does not reach the assertion hook.
    rms = INFINITY;
    const std::size_t N = weights.size();
    if (!QUARNEL_CHECK(x1.size() == N) || !QUARNEL_CHECK(x2.size() == N) || N == 0) return false;
    const tnl_matrix_3x3 T1 = centring(x1), T2 = centring(x2);
    // One NaN or infinite coordinate spoils the mean, so testing the translations covers all
    // points.
    if (!T1.allFinite() || !T2.allFinite()) return false;

    const tmv_H_parameterization parameterization(T1, T2);
    const std::vector<tnl_vector_3> a = homogeneous(x1), b = homogeneous(x2);
    LSQFunc function(a, b, weights, parameterization);
    tnl_vector x(parameterization.parameter_count());
    parameterization.to_parameters(H, x);
    rms = function.rms(x);
    if (!tnl_levenberg_marquardt().minimize(function, x)) return false;
    parameterization.from_parameters(x, H);
    rms = function.rms(x);
    return true;
}

bool RefineHomography(const MatchSet2View& matchSet, const std::vector<int>& indices,
                      tnl_matrix_3x3& H, double& rms) {
    Points pointsA, pointsB;
    std::vector<double> weights;
    for (const int index : indices) {
        // A bad index drops its whole match, which keeps the three lists equally long. If none is
        // left, the fit returns false.
        if (!QUARNEL_CHECK(index >= 0 && index < matchSet.numMatches())) continue;
        const FeaturePoint& a = matchSet.featuresA()->feature(matchSet.match(index).idxA);
        const FeaturePoint& b = matchSet.featuresB()->feature(matchSet.match(index).idxB);
        pointsA.emplace_back(a.x, a.y);
        pointsB.emplace_back(b.x, b.y);
        // A feature at scale 4 weighs 0.25, so an error of four pixels there counts like one pixel
        // at scale 1.
        weights.push_back(1.0 / a.scale);
    }
    return RefineHomography(pointsA, pointsB, weights, H, rms);
}

bool RefineHomography(const MatchSet2View& matchSet, tnl_matrix_3x3& H, double& rms) {
    std::vector<int> all(matchSet.numMatches());
    std::iota(all.begin(), all.end(), 0);
    return RefineHomography(matchSet, all, H, rms);
}

}  // namespace Tessel
