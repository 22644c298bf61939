/*
 * Builds rotation matrices, either from an angle about a coordinate axis or from a direction that
 * has to land on one. The 2D versions are cut out of the rotation about z.
 */
#include "libs/multiview/tmv_rotation.h"

#include <Eigen/Geometry>
#include <cmath>

namespace {

/// The unit vector along `axis` x `direction`, or `fallback` where the two are parallel.
tnl_vector_3 perpendicular(const tnl_vector_3& axis, const tnl_vector_3& direction,
                           const tnl_vector_3& fallback) {
    // Only an exactly zero cross product takes the fallback; a tiny one is still scaled up to unit
    // length.
    const tnl_vector_3 normal = axis.cross(direction);
    return normal.isZero(0.0) ? fallback : normal.stableNormalized();
}

}  // namespace

tnl_matrix_3x3 tmv_rotation_x(double angle) {
    const double c = std::cos(angle), s = std::sin(angle);
    return tnl_matrix_3x3{{1, 0, 0}, {0, c, -s}, {0, s, c}};
}

tnl_matrix_3x3 tmv_rotation_y(double angle) {
    const double c = std::cos(angle), s = std::sin(angle);
    return tnl_matrix_3x3{{c, 0, s}, {0, 1, 0}, {-s, 0, c}};
}

tnl_matrix_3x3 tmv_rotation_z(double angle) {
    const double c = std::cos(angle), s = std::sin(angle);
    return tnl_matrix_3x3{{c, -s, 0}, {s, c, 0}, {0, 0, 1}};
}

tnl_matrix_2x2 tmv_rotation_2d(double angle) {
    return tmv_rotation_z(angle).topLeftCorner<2, 2>();
}

tnl_matrix_2x2 tmv_rotation_2d_transposed(double angle) {
    return tmv_rotation_2d(angle).transpose();
}

tnl_matrix_3x3 tmv_rotation_to_x_axis(tnl_vector_3& direction) {
    direction /= direction.norm();
    // The rows are orthonormal and right-handed, so R maps the direction to (1, 0, 0). For (0, 2,
    // 0), u is (-1, 0, 0) and the third row is (0, 0, 1). A direction along z has no cross product
    // with z, hence the fallback to y.
    const tnl_vector_3 u = perpendicular(tnl_vector_3::UnitZ(), direction, tnl_vector_3::UnitY());
    tnl_matrix_3x3 R;
    R << direction.transpose(), u.transpose(), direction.cross(u).transpose();
    return R;
}

tnl_matrix_3x3 tmv_rotation_to_y_axis(tnl_vector_3& direction) {
    direction /= direction.norm();
    const tnl_vector_3 u = perpendicular(tnl_vector_3::UnitX(), direction, tnl_vector_3::UnitZ());
    tnl_matrix_3x3 R;
    R << direction.cross(u).transpose(), direction.transpose(), u.transpose();
    return R;
}

tnl_matrix_4x4 tmv_homogeneous_from_3x3(const tnl_matrix_3x3& M) {
    tnl_matrix_4x4 H = tnl_matrix_4x4::Identity();
    H.topLeftCorner<3, 3>() = M;
    return H;
}
