#pragma once

#include <span>

#include "libs/multiview/camera_matrix.h"

// The geometry of two views: x2^T F x1 = 0 for the two images of one point. Whatever decomposes a
// matrix throws tnl_exception when it is not finite.

void tmv_fundamental_from_essential(tnl_matrix_3x3& F, const tnl_matrix_3x3& E,
                                    const tnl_matrix_3x3& K1, const tnl_matrix_3x3& K2);
void tmv_essential_from_fundamental(tnl_matrix_3x3& E, const tnl_matrix_3x3& F,
                                    const tnl_matrix_3x3& K1, const tnl_matrix_3x3& K2);

/// The canonical pair [I | 0] and [e2 x F | e2]. Always true.
bool tmv_cameras_from_fundamental(const tnl_matrix_3x3& F, tmv_camera& P1, tmv_camera& P2);

/// Unit vectors with F e1 = 0 and e2^T F = 0. False when F's third singular value reaches 1e-8.
bool tmv_epipoles(const tnl_matrix_3x3& F, tnl_vector_3& e1, tnl_vector_3& e2);
void tmv_left_nullvector(tnl_vector_3& e, const tnl_matrix_3x3& M);
void tmv_enforce_rank2(tnl_matrix_3x3& F);

/// True when the Frobenius norm exceeds 1e-6.
bool tmv_is_nonzero(const tnl_matrix_3x3& F);

/// The squared distance of `x2` from the epipolar line of `x1`.
double tmv_epipolar_distance2(const tnl_matrix_3x3& F, const tnl_vector_3& x1,
                              const tnl_vector_3& x2);

/// A row for each point of `first`, whose product with F's entries is x2^T F x1.
/// Throws tnl_exception when `second` is shorter.
void tmv_eight_point_design_matrix(tnl_matrix& A, std::span<const tnl_vector_3> first,
                                   std::span<const tnl_vector_3> second);

/// The angle in radians between the two rays to `X`. It is pi where there is no such angle.
double tmv_triangulation_angle(const tmv_camera& P1, const tmv_camera& P2, const tnl_vector_4& X);
