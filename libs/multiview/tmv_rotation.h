#pragma once

#include "libs/numerics/tnl_matrix.h"

// Right-handed rotations, by angles in radians.

tnl_matrix_3x3 tmv_rotation_x(double angle);
tnl_matrix_3x3 tmv_rotation_y(double angle);
tnl_matrix_3x3 tmv_rotation_z(double angle);
tnl_matrix_2x2 tmv_rotation_2d(double angle);
tnl_matrix_2x2 tmv_rotation_2d_transposed(double angle);

/// A rotation that takes `direction`, which is normalised in place and must not be zero, onto
/// the axis.
tnl_matrix_3x3 tmv_rotation_to_x_axis(tnl_vector_3& direction);
tnl_matrix_3x3 tmv_rotation_to_y_axis(tnl_vector_3& direction);

/// The identity with `M` in its upper left corner.
tnl_matrix_4x4 tmv_homogeneous_from_3x3(const tnl_matrix_3x3& M);

template <int Rows>
tnl_matrix_3x3 tmv_upper_left_3x3(const Eigen::Matrix<double, Rows, 4, Eigen::RowMajor>& H) {
    return H.template topLeftCorner<3, 3>();
}
