/*
 * Converts lists of points between plain and homogeneous form, applies homographies to them and
 * measures their centroid and spread. Both overloads of tmv_spread_of run the same template, so
 * plain and homogeneous lists follow the same rules for empty, coinciding and non-finite points.
 */
#include "libs/multiview/tmv_homogeneous.h"

#include <cmath>
#include <ranges>

namespace {

tmv_spread spread_of(const auto& points) {
    constexpr double kRoundingNoise = 1e-15;
    if (points.empty()) return {tnl_not_a_number<tnl_vector_2>(), std::nan("")};

    // Offsets from one of the points do not cancel, however far the origin is.
    const tnl_vector_2 first = points.front();
    const auto n = static_cast<double>(points.size());
    tnl_vector_2 mean = tnl_vector_2::Zero();
    for (const tnl_vector_2& x : points) mean += x - first;
    mean /= n;
    double squares = 0;
    // A second pass is needed because the mean must be known first. Points at x = 1e9 and 1e9 + 2
    // have offsets 0 and 2, mean 1 and radius 1.
    for (const tnl_vector_2& x : points) squares += (x - first - mean).squaredNorm();
    const double radius = std::sqrt(squares / n);
    // The noise limit grows with the coordinates: a first point (600, 400) turns a radius up to
    // 1e-12 into 0. A NaN radius fails the comparison and is passed on.
    return {first + mean, radius <= kRoundingNoise * first.lpNorm<1>() ? 0 : radius};
}

}  // namespace

std::vector<tnl_vector_2> tmv_dehomogenize(tmv_homogeneous_points points) {
    std::vector<tnl_vector_2> result;
    result.reserve(points.size());
    for (const tnl_vector_3& x : points) result.push_back(tmv_dehomogenize(x));
    return result;
}

std::vector<tnl_vector_3> tmv_transform_points(const tnl_matrix_3x3& H,
                                               tmv_homogeneous_points points) {
    std::vector<tnl_vector_3> result(points.begin(), points.end());
    // Eigen evaluates a matrix product into a temporary before assigning, so x may stand on both
    // sides.
    for (tnl_vector_3& x : result) x = H * x;
    return result;
}

std::vector<tnl_vector_3> tmv_transform_points(const tnl_matrix_3x3& H, tmv_points_2d points) {
    std::vector<tnl_vector_3> result;
    result.reserve(points.size());
    for (const tnl_vector_2& x : points) result.push_back(H * tmv_homogenize(x));
    return result;
}

tmv_spread tmv_spread_of(tmv_points_2d points) {
    return spread_of(points);
}

tmv_spread tmv_spread_of(tmv_homogeneous_points points) {
    // The view divides each point as it is read, once per pass, and thus needs no second list.
    return spread_of(points |
                     std::views::transform([](const auto& x) { return tmv_dehomogenize(x); }));
}
