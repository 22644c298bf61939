#pragma once

#include <span>
#include <vector>

#include "libs/bundle/tbl_types.h"

// Between a camera matrix and its factors P ~ K R [I | -C]. Quaternions are those of tbl_R. The
// functions of lists throw tnl_exception when their lengths differ.

/// K is upper triangular with K00 > 0 and K22 = 1, and det R = +1; so K11 is negative when the
/// determinant of P's left block is. Always true: a camera without such factors throws
/// tnl_exception and leaves the outputs alone.
bool decompose_camera(const tnl_matrix_3x4& P, tnl_matrix_3x3& K, tnl_matrix_3x3& R,
                      tnl_vector_3& C);
bool decompose_camera_quaternion(const tnl_matrix_3x4& P, tnl_matrix_3x3& K, tbl_R& q,
                                 tnl_vector_3& C);
void decompose_cameras(std::span<const tnl_matrix_3x4> Ps, std::vector<tnl_matrix_3x3>& Ks,
                       std::vector<tbl_R>& qs, std::vector<tnl_vector_3>& Cs);

/// True when R, which is written either way, is a rotation to 1e-8.
bool decompose_camera_known_K(const tnl_matrix_3x4& P, const tnl_matrix_3x3& K, tnl_matrix_3x3& R,
                              tnl_vector_3& C);
bool decompose_camera_known_K_quaternion(const tnl_matrix_3x4& P, const tnl_matrix_3x3& K, tbl_R& q,
                                         tnl_vector_3& C);

tnl_matrix_3x4 compose_camera(const tnl_matrix_3x3& K, const tnl_matrix_3x3& R,
                              const tnl_vector_3& C);
tnl_matrix_3x4 compose_camera_quaternion(const tnl_matrix_3x3& K, const tbl_R& q,
                                         const tnl_vector_3& C);
std::vector<tnl_matrix_3x4> compose_cameras(std::span<const tnl_matrix_3x3> Ks,
                                            std::span<const tbl_R> qs,
                                            std::span<const tnl_vector_3> Cs);
std::vector<tnl_matrix_3x4> compose_cameras_shared_K(const tnl_matrix_3x3& K,
                                                     std::span<const tbl_R> qs,
                                                     std::span<const tnl_vector_3> Cs);
