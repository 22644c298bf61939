#pragma once

#include <vector>

#include "libs/bundle/tbl_types.h"

tnl_matrix_3x3 tbl_intrinsics_matrix(const tbl_K& K);
/// Throws tnl_exception unless `K` is upper triangular and ends in 1, to within 1e-15.
tbl_K tbl_intrinsics_from_matrix(const tnl_matrix_3x3& K);

/// K R [I | -C].
tbl_P tbl_camera_matrix(const tbl_K& K, const tbl_R& q, const tbl_t& C);
/// R [I | -C].
tbl_P tbl_camera_matrix(const tbl_Rt& pose);
/// The derivative of that matrix, row by row, by the pose's seven numbers.
tnl_matrix_fixed<12, 7> tbl_camera_matrix_derivative(const tbl_Rt& pose);

/// Derivatives of a point's camera coordinates.
struct tbl_camera_point_derivatives {
    tnl_matrix_fixed<3, 9> by_rotation;  ///< By the entries of R, row by row.
    tnl_matrix_3x3 by_centre;
};

tbl_camera_point_derivatives tbl_camera_point_jacobians(const tnl_matrix_3x3& R, const tbl_t& C,
                                                        const tbl_X& X);

/// Derivatives of a point's homogeneous image.
struct tbl_projection_derivatives {
    tnl_matrix_fixed<3, 5> by_intrinsics;
    tnl_matrix_fixed<3, 9> by_rotation;
    tnl_matrix_3x3 by_centre;
};

tbl_projection_derivatives tbl_projection_jacobians(const tbl_K& K, const tnl_matrix_3x3& R,
                                                    const tbl_t& C, const tbl_X& X);

/// Divided by the largest magnitude among its entries, with signs kept.
tbl_X tbl_normalised(const tbl_X& X);
tbl_P tbl_normalised(const tbl_P& P);

/// [s I | -s mean], where s brings the largest variance of an axis down to 1 if it is above that.
/// No points give [I | 0].
tnl_matrix_3x4 tbl_normalising_transform(const std::vector<tnl_vector_3>& points);
/// Ignores points at or near infinity.
tnl_matrix_3x4 tbl_normalising_transform(const std::vector<tbl_X>& points);
/// The 4x4 similarity that brings the points around the origin, with a largest variance of 1, in
/// whatever units they are. Those at infinity, or a thousand times as far out as half of the
/// others, have no say.
tnl_matrix_4x4 tbl_normalising_similarity(const std::vector<tbl_X>& points);
