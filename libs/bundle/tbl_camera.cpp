/*
 * Converts camera parameters to and from matrices, differentiates projections by those parameters,
 * and builds transforms that centre and scale point sets. Everything rests on one convention: a
 * homogeneous point X is taken to R (X - w C) and then multiplied by the intrinsics. Each function
 * works from its arguments alone, with no shared state.
 */
#include "libs/bundle/tbl_camera.h"

#include <algorithm>
#include <cmath>

#include "libs/bundle/tbl_rotation.h"
#include "libs/numerics/tnl_median.h"

namespace {

struct spread {
    tnl_vector_3 mean = tnl_vector_3::Zero();
    double variance = 0;  ///< Along the axis where it is largest.
};

// The points (0, 0, 0) and (4, 2, 0) have mean (2, 1, 0) and variances 4, 1 and 0, so 4 is
// returned. No points give zeros.
spread spread_of(const std::vector<tnl_vector_3>& points) {
    if (points.empty()) return {};
    const auto count = static_cast<double>(points.size());
    tnl_vector_3 mean = tnl_vector_3::Zero();
    for (const tnl_vector_3& point : points) mean += point / count;
    tnl_vector_3 squares = tnl_vector_3::Zero();
    for (const tnl_vector_3& point : points) squares += (point - mean).cwiseAbs2();
    return {mean, squares.maxCoeff() / count};
}

std::vector<tnl_vector_3> without_remote_points(const std::vector<tbl_X>& points) {
    constexpr double kRemote = 1000;
    std::vector<tnl_vector_3> finite;
    for (const tbl_X& X : points) {
        const tnl_vector_3 point = X.head<3>() / X.w();
        // A point with w = 0 divides to infinity or NaN and is dropped here, before it can spoil
        // the medians.
        if (point.allFinite()) finite.push_back(point);
    }
    if (finite.empty()) return finite;

    tnl_vector_3 middle;
    std::vector<double> values(finite.size());
    for (int axis = 0; axis < 3; ++axis) {
        std::ranges::transform(finite, values.begin(), [&](const auto& p) { return p[axis]; });
        middle[axis] = tnl_median(values);
    }
    const auto distance = [&](const tnl_vector_3& point) { return (point - middle).norm(); };
    std::ranges::transform(finite, values.begin(), distance);
    // Medians are used because a few far points hardly move them. A median distance of 2 drops
    // points beyond 2000; if over half the points coincide, the limit is 0 and only those stay.
    const double limit = kRemote * tnl_median(values);
    std::erase_if(finite, [&](const tnl_vector_3& point) { return distance(point) > limit; });
    return finite;
}

}  // namespace

tnl_matrix_3x3 tbl_intrinsics_matrix(const tbl_K& K) {
    return tnl_matrix_3x3{{K.fx, K.skew, K.cx}, {0, K.fy, K.cy}, {0, 0, 1}};
}

tbl_K tbl_intrinsics_from_matrix(const tnl_matrix_3x3& K) {
    for (const double excess : {K(1, 0), K(2, 0), K(2, 1), K(2, 2) - 1}) {
        // The matrix isn't rescaled, so one multiplied by 2 throws because its corner is not 1. A
        // NaN in a checked entry throws too.
        tnl_require(std::abs(excess) < 1e-15);
    }
    return {.fx = K(0, 0), .fy = K(1, 1), .cx = K(0, 2), .cy = K(1, 2), .skew = K(0, 1)};
}

tbl_P tbl_camera_matrix(const tbl_K& K, const tbl_R& q, const tbl_t& C) {
    return tbl_intrinsics_matrix(K) * tbl_camera_matrix({q, C});
}

tbl_P tbl_camera_matrix(const tbl_Rt& pose) {
    const tnl_matrix_3x3 R = tbl_rotation_matrix(pose.rotation);
    tbl_P P;
    // The last column is -R C, so that the centre itself maps to zero.
    P << R, -R * pose.centre;
    return P;
}

tnl_matrix_fixed<12, 7> tbl_camera_matrix_derivative(const tbl_Rt& pose) {
    const tnl_matrix_3x3 R = tbl_rotation_matrix(pose.rotation);
    const tnl_matrix_fixed<9, 4> dR = tbl_rotation_matrix_derivative(pose.rotation);
    // Rows follow the camera matrix row by row, so entry (1, 3) is row 7. The first four columns
    // are for the rotation, the last three for the centre.
    tnl_matrix_fixed<12, 7> derivative = tnl_matrix_fixed<12, 7>::Zero();
    for (int row = 0; row < 3; ++row) {
        derivative.block<3, 4>(4 * row, 0) = dR.middleRows<3>(3 * row);
        derivative.block<1, 4>(4 * row + 3, 0) =
            -pose.centre.transpose() * dR.middleRows<3>(3 * row);
        derivative.block<1, 3>(4 * row + 3, 4) = -R.row(row);
    }
    return derivative;
}

tbl_camera_point_derivatives tbl_camera_point_jacobians(const tnl_matrix_3x3& R, const tbl_t& C,
                                                        const tbl_X& X) {
    // The centre enters as -w R C, so a point at infinity, with w = 0, doesn't depend on it.
    return {tbl_rotated_point_jacobian(X.head<3>() - X.w() * C), -X.w() * R};
}

tbl_projection_derivatives tbl_projection_jacobians(const tbl_K& K, const tnl_matrix_3x3& R,
                                                    const tbl_t& C, const tbl_X& X) {
    const tnl_vector_3 c = R * (X.head<3>() - X.w() * C);
    // The columns stand for fx, fy, cx, cy and skew. The last row is zero because the third
    // homogeneous coordinate doesn't depend on the intrinsics.
    const tnl_matrix_fixed<3, 5> by_intrinsics{
        {c.x(), 0, c.z(), 0, c.y()}, {0, c.y(), 0, c.z(), 0}, {0, 0, 0, 0, 0}};
    const tnl_matrix_3x3 calibration = tbl_intrinsics_matrix(K);
    const tbl_camera_point_derivatives point = tbl_camera_point_jacobians(R, C, X);
    return {by_intrinsics, calibration.lazyProduct(point.by_rotation),
            calibration * point.by_centre};
}

tbl_X tbl_normalised(const tbl_X& X) {
    // The sign is kept: (2, -4, 1, 0) becomes (0.5, -1, 0.25, 0). The vector must not be all zero.
    return X / X.cwiseAbs().maxCoeff();
}

tbl_P tbl_normalised(const tbl_P& P) {
    return P / P.cwiseAbs().maxCoeff();
}

tnl_matrix_3x4 tbl_normalising_transform(const std::vector<tnl_vector_3>& points) {
    const auto [mean, variance] = spread_of(points);
    tnl_matrix_3x4 transform;
    transform << tnl_matrix_3x3::Identity(), -mean;
    // Points are only ever shrunk. A variance of 4 halves the whole transform, translation
    // included, while coincident points are merely shifted.
    if (variance > 1) transform /= std::sqrt(variance);
    return transform;
}

tnl_matrix_3x4 tbl_normalising_transform(const std::vector<tbl_X>& points) {
    std::vector<tnl_vector_3> finite;
    for (const tbl_X& X : points) {
        const tnl_vector_3 point = X.head<3>() / X.w();
        // Points near infinity or with coordinates of 1e6 and more are left out of the statistics.
        // If none remain, the transform is the identity with no shift.
        if (std::abs(X.w()) > 1e-8 && (point.array().abs() < 1e6).all()) finite.push_back(point);
    }
    return tbl_normalising_transform(finite);
}

tnl_matrix_4x4 tbl_normalising_similarity(const std::vector<tbl_X>& points) {
    constexpr double kRoundingNoise = 1e-12;
    const auto [mean, variance] = spread_of(without_remote_points(points));
    const double deviation = std::sqrt(variance);
    tnl_matrix_4x4 similarity = tnl_matrix_4x4::Identity();
    similarity.topRightCorner<3, 1>() = -mean;
    // The deviation is judged against the distance from the origin: at 1e6 it must exceed 1e-6, or
    // it counts as rounding and only the shift remains. Dividing just the top three rows keeps the
    // last at (0, 0, 0, 1).
    if (deviation > kRoundingNoise * mean.norm()) similarity.topRows<3>() /= deviation;
    return similarity;
}
