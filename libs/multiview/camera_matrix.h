#pragma once

#include "libs/numerics/tnl_matrix.h"

/// A projection matrix P = [M | t], from homogeneous points to homogeneous image points.
using tmv_camera = tnl_matrix_3x4;

struct camera_matrix_parts {
    tnl_matrix_3x3 M;
    tnl_vector_3 t;
};

/// P = [I | 0].
void camera_matrix_set_identity(tmv_camera& P);
void camera_matrix_split(const tmv_camera& P, tnl_matrix_3x3& M, tnl_vector_3& t);
camera_matrix_parts camera_matrix_split_packed(const tmv_camera& P);
tmv_camera camera_matrix_compose(const tnl_matrix_3x3& M, const tnl_vector_3& t);

/// The homogeneous centre, of unit length, whose last coordinate has the sign of det M; zero for a
/// matrix of rank below 3.
tnl_vector_4 tmv_P_centre(const tmv_camera& P);

/// From coordinates about the camera's centre to those of the world. Where the world's origin is
/// far away, what is calculated about the centre keeps its digits. The identity for a camera at
/// infinity.
tnl_matrix_4x4 camera_local_to_world(const tmv_camera& P);

/// The squared image distance between the projection of `X` and the observation `x`.
double camera_reprojection_distance2(const tmv_camera& P, const tnl_vector_4& X,
                                     const tnl_vector_3& x);

/// [pseudo-inverse of P | its unit centre], so that P times the result is [I | 0].
/// Throws tnl_exception for a camera that is not finite.
tnl_matrix_4x4 camera_backprojection_matrix(const tmv_camera& P);

/// F with x2^T F x1 = 0 and a largest entry of magnitude 1; zero when the centres coincide.
/// Throws tnl_exception when `P1` is not finite.
tnl_matrix_3x3 fundamental_matrix_from_cameras(const tmv_camera& P1, const tmv_camera& P2);

/// Factors P = K [R | t] with K upper triangular, K00 and K22 not negative, and det R = 1.
/// False, with the outputs still written, when the factors do not give P back to 1e-8 of its norm.
/// `normalise` then divides K by K22.
bool camera_matrix_decompose_KRt(const tmv_camera& P, tnl_matrix_3x3& K, tmv_camera& Rt,
                                 bool normalise);
