#pragma once

#include "libs/bundle/tbl_types.h"

// The rotation convention of the library. Derivatives order a quaternion as (x, y, z, w) and a
// matrix row by row. A rotation vector turns right-handedly about itself by its length.

/// A quaternion of length s gives s^2 times a rotation.
tnl_matrix_3x3 tbl_rotation_matrix(const tbl_R& q);
tbl_R tbl_quaternion_from_rotation_matrix(const tnl_matrix_3x3& R);

tbl_R tbl_quaternion_from_rotation_vector(const tnl_vector_3& omega);
/// Its length lies in [0, 2 pi].
tnl_vector_3 tbl_rotation_vector_from_quaternion(const tbl_R& q);

/// Hamilton's product, whose matrix is R(q) R(p).
tbl_R tbl_quaternion_product(const tbl_R& p, const tbl_R& q);
tbl_R tbl_quaternion_inverse(const tbl_R& q);
/// At unit length; zero stays zero.
tbl_R tbl_quaternion_normalised(const tbl_R& q);

/// The rotation `q` followed by the rotation `omega`.
tbl_R tbl_compose_small_rotation(const tbl_R& q, const tnl_vector_3& omega);

/// The derivative of `tbl_rotation_matrix` by `q`.
tnl_matrix_fixed<9, 4> tbl_rotation_matrix_derivative(const tbl_R& q);
/// The derivative of `tbl_compose_small_rotation` by omega, at omega = 0.
tnl_matrix_fixed<4, 3> tbl_small_rotation_jacobian(const tbl_R& q);
/// The derivative of R v by the entries of R.
tnl_matrix_fixed<3, 9> tbl_rotated_point_jacobian(const tnl_vector_3& v);
