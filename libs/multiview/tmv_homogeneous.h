#pragma once

#include <span>
#include <vector>

#include "libs/numerics/tnl_matrix.h"

// Between points and their homogeneous forms. A last coordinate of zero gives non-finite values.

/// Borrowed lists of points (x, y), of points (X, Y, Z), and of image points (x, y, w).
using tmv_points_2d = std::span<const tnl_vector_2>;
using tmv_points_3d = std::span<const tnl_vector_3>;
using tmv_homogeneous_points = std::span<const tnl_vector_3>;

inline tnl_vector_3 tmv_homogenize(const tnl_vector_2& x) {
    return {x[0], x[1], 1};
}
inline tnl_vector_4 tmv_homogenize(const tnl_vector_3& X) {
    return {X[0], X[1], X[2], 1};
}
inline tnl_vector_2 tmv_dehomogenize(const tnl_vector_3& x) {
    return {x[0] / x[2], x[1] / x[2]};
}
inline tnl_vector_3 tmv_dehomogenize(const tnl_vector_4& X) {
    return {X[0] / X[3], X[1] / X[3], X[2] / X[3]};
}
std::vector<tnl_vector_2> tmv_dehomogenize(tmv_homogeneous_points points);

/// The image of `x` under the homography `H`.
inline tnl_vector_2 tmv_transfer(const tnl_matrix_3x3& H, const tnl_vector_2& x) {
    return tmv_dehomogenize(tnl_vector_3(H * tmv_homogenize(x)));
}
/// The image of `X` in the camera `P`.
inline tnl_vector_2 tmv_project(const tnl_matrix_3x4& P, const tnl_vector_3& X) {
    return tmv_dehomogenize(tnl_vector_3(P * tmv_homogenize(X)));
}

/// `H` times every point, not divided by the last coordinate.
std::vector<tnl_vector_3> tmv_transform_points(const tnl_matrix_3x3& H,
                                               tmv_homogeneous_points points);
std::vector<tnl_vector_3> tmv_transform_points(const tnl_matrix_3x3& H, tmv_points_2d points);

/// The centroid of points, and their RMS distance from it: zero when they coincide but for
/// rounding, and not a number when there are none.
struct tmv_spread {
    tnl_vector_2 centroid;
    double radius;
};
tmv_spread tmv_spread_of(tmv_points_2d points);
tmv_spread tmv_spread_of(tmv_homogeneous_points points);
