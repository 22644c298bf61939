#pragma once

#include "libs/multiview/camera_matrix.h"

/// Fundamental matrices, with x2^T F x1 = 0.
namespace EpipolarUtils {

/// Its largest entry has magnitude 1; it is zero when the centres coincide.
tnl_matrix_3x3 FundamentalFromCameras(const tmv_camera& P1, const tmv_camera& P2);
/// The canonical pair [I | 0] and [e2 x F | e2].
void CamerasFromFundamental(const tnl_matrix_3x3& F, tmv_camera& P1, tmv_camera& P2);
/// A^-T F B^-1: the matrix for the points A x2 and B x1.
tnl_matrix_3x3 TransformFundamental(const tnl_matrix_3x3& F, const tnl_matrix_3x3& A,
                                    const tnl_matrix_3x3& B);
/// Moves both points onto the constraint, to second order (Lindstrom, "Triangulation made easy").
void CorrectMatch(const tnl_matrix_3x3& F, tnl_vector_2& x1, tnl_vector_2& x2);

}  // namespace EpipolarUtils
