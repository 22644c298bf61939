/*
 * Fits a homography or a similarity to matched points and estimates how far a fitted homography
 * may be off. Both fits turn away degenerate lists first and assign their output after the last
 * check, so a false result leaves it untouched. The homography is solved between centred and
 * scaled copies of the points and then carried back, while the similarity needs just centroids,
 * radii and one correlation. Many tests are negated, as in !(x > 0), so that a NaN takes the
 * failing branch.
 */
#include "libs/multiview/solvers/tmv_linear_fit.h"

#include <Eigen/LU>
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "libs/multiview/solvers/DesignMatrix.h"
#include "libs/multiview/solvers/tmv_H_information.h"

namespace {

// The radius sits in the last row instead of dividing the first two, so coinciding points give a
// singular matrix and no infinities. With centroid (10, 20) and radius 5, (15, 20, 1) maps to (5,
// 0, 5), which is the point (1, 0).
tnl_matrix_3x3 conditioning(const tmv_spread& spread) {
    const tnl_vector_2& c = spread.centroid;
    return tnl_matrix_3x3{{1, 0, -c.x()}, {0, 1, -c.y()}, {0, 0, spread.radius}};
}

bool has_four_places(tmv_homogeneous_points points) {
    std::array<tnl_vector_2, 4> places;
    auto end = places.begin();
    for (const tnl_vector_3& point : points) {
        const tnl_vector_2 place = tmv_dehomogenize(point);
        // A NaN equals nothing, so such a place counts as new each time; the radius test in
        // tmv_H_from_matches turns these lists away.
        if (std::find(places.begin(), end, place) == end) *end++ = place;
        if (end == places.end()) return true;
    }
    return false;
}

/// A singular matrix fits every match that ends in one point, wherever it starts, and so would win
/// a robust estimator's vote. `H` has unit norm and relates conditioned points.
bool is_invertible(const tnl_matrix_3x3& H) {
    constexpr double kRoundingNoise = 1e-12;
    return std::abs(H.determinant()) > kRoundingNoise;
}

/// The variance of points across the line that fits them best. Where errors make it up, they pass
/// for the points' own places.
double squared_width(tmv_points_2d points) {
    const tnl_vector_2 centre = tmv_spread_of(points).centroid;
    tnl_matrix_2x2 covariance = tnl_matrix_2x2::Zero();
    for (const tnl_vector_2& point : points) {
        const tnl_vector_2 offset = point - centre;
        covariance += offset * offset.transpose() / points.size();
    }
    const double mean = covariance.trace() / 2;
    // The smaller eigenvalue of the symmetric matrix: variances 4 and 1 without covariance give
    // 2.5 - 1.5 = 1.
    return mean - std::hypot(covariance(0, 0) - mean, covariance(0, 1));
}

}  // namespace

tnl_matrix_3x3 tmv_conditioning_2d(tmv_points_2d points) {
    return conditioning(tmv_spread_of(points));
}

tnl_matrix_3x3 tmv_conditioning_2d(tmv_homogeneous_points points) {
    return conditioning(tmv_spread_of(points));
}

bool tmv_H_from_matches(tmv_homogeneous_points points1, tmv_homogeneous_points points2,
                        tnl_matrix_3x3& H) {
    if (points1.size() != points2.size() || !has_four_places(points1) ||
        !has_four_places(points2)) {
        return false;
    }
    const tnl_matrix_3x3 T1 = tmv_conditioning_2d(points1), T2 = tmv_conditioning_2d(points2);
    if (!(T1(2, 2) > 0 && T2(2, 2) > 0)) return false;

    DesignMatrix A;
    for (std::size_t i = 0; i < points1.size(); ++i) {
        const tnl_vector_3 from = T1 * points1[i], to = T2 * points2[i];
        // `to` must be parallel to H * from. With h1 and h3 as rows of H, this equation reads to.z
        // (h1 . from) - to.x (h3 . from) = 0, and the next does the same for y.
        A.add(tnl_vector_3(to.z(), 0, -to.x()) * from.transpose());
        A.add(tnl_vector_3(0, to.z(), -to.y()) * from.transpose());
    }
    const tnl_matrix_3x3 conditioned = A.nullVector();
    const tnl_matrix_3x3 fitted = T2.inverse() * conditioned * T1;
    if (!is_invertible(conditioned) || !fitted.allFinite()) return false;
    // Negating a 3x3 matrix flips the sign of its determinant but leaves the mapping as it is.
    H = (fitted.determinant() < 0 ? -1 : 1) * fitted;
    return true;
}

double tmv_H_uncertainty(tmv_homogeneous_points points1, tmv_homogeneous_points points2,
                         const tnl_matrix_3x3& H, tmv_points_2d places) {
    constexpr double kInfinity = std::numeric_limits<double>::infinity();
    // The size is made signed before the subtraction, which would otherwise wrap round for short
    // lists and pass the test below.
    const int surplus = 2 * static_cast<int>(points1.size()) - tmv_H_information::kParameters;
    if (points1.size() != points2.size() || surplus <= 0) return kInfinity;

    double squaredResiduals = 0;
    for (std::size_t i = 0; i < points1.size(); ++i) {
        squaredResiduals +=
            (tmv_transfer(H, tmv_dehomogenize(points1[i])) - tmv_dehomogenize(points2[i]))
                .squaredNorm();
    }
    const double squaredError = squaredResiduals / surplus;
    const tmv_H_information information(points1, H);
    tmv_H_information::matrix covariance;
    // The second points must scatter by more than three standard errors in their narrowest
    // direction: a squaredError of 4 asks for a squared width above 36.
    if (!information.get_covariance(covariance) ||
        !(squared_width(tmv_dehomogenize(points2)) > 9 * squaredError)) {
        return kInfinity;
    }
    double worst = 0;
    for (const tnl_vector_2& place : places) {
        const double variance = information.variance_at(tmv_homogenize(place), covariance);
        if (!(variance <= worst)) worst = variance;
    }
    // The covariance is built from points1 and H alone, so the squared error of the matches has to
    // scale it here.
    const double deviation = std::sqrt(worst * squaredError);
    return std::isfinite(deviation) ? deviation : kInfinity;
}

bool tmv_S_from_matches(tmv_homogeneous_points points1, tmv_homogeneous_points points2,
                        tnl_matrix_3x3& S) {
    if (points1.size() != points2.size() || points1.size() < 2) return false;
    const auto [centre1, radius1] = tmv_spread_of(points1);
    const auto [centre2, radius2] = tmv_spread_of(points2);
    if (!(radius1 > 0 && radius2 > 0)) return false;

    tnl_vector_2 correlation = tnl_vector_2::Zero();
    for (std::size_t i = 0; i < points1.size(); ++i) {
        const tnl_vector_2 u = tmv_dehomogenize(points1[i]) - centre1;
        const tnl_vector_2 v = tmv_dehomogenize(points2[i]) - centre2;
        // The sum of v . (linear * u) is a times the first entry plus b times the second, so (a,
        // b) fits best along this vector.
        correlation += tnl_vector_2(u.dot(v), u.y() * v.x() - u.x() * v.y());
    }
    correlation /= static_cast<double>(points1.size());

    // The null vector of the stacked equations in closed form: the rotation is the correlation's,
    // and the scale s solves r s^2 + d s - r = 0.
    const double r = correlation.norm(), d = radius1 * radius1 - radius2 * radius2;
    const double root = std::hypot(d, 2 * r);
    // Both forms are the positive root; the sign of d picks the one that adds, since subtracting
    // nearly equal numbers loses digits. Radii 1 and 2 with r = 2 give d = -3, root = 5 and scale
    // = 8 / 4 = 2; swapped radii give 4 / 8 = 0.5.
    const double scale = d >= 0 ? 2 * r / (root + d) : (root - d) / (2 * r);
    const double a = scale * correlation.x() / r, b = scale * correlation.y() / r;
    // A zero correlation fixes no rotation and ends up here as 0 / 0.
    if (!std::isfinite(a) || !std::isfinite(b)) return false;

    const tnl_matrix_2x2 linear{{a, b}, {-b, a}};
    // The translation carries the first centroid exactly onto the second.
    S << linear, centre2 - linear * centre1, 0, 0, 1;
    return true;
}
