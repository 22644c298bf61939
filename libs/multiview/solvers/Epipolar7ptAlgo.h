#pragma once

#include <vector>

#include "libs/multiview/tmv_homogeneous.h"

namespace Epipolar7ptAlgo {

/// The one or three matrices of rank 2 with x1^T F x0 = 0 for seven pairs, at no particular scale;
/// none for degenerate input. Any other number of pairs is reported as a failed assertion.
std::vector<tnl_matrix_3x3> ComputeF(tmv_points_2d x0, tmv_points_2d x1);
/// The same into a list that the caller reuses, which is all that it allocates.
void ComputeF(tmv_points_2d x0, tmv_points_2d x1, std::vector<tnl_matrix_3x3>& solutions);

}  // namespace Epipolar7ptAlgo
