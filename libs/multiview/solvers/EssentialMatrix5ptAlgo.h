#pragma once

#include <vector>

#include "libs/multiview/camera_matrix.h"
#include "libs/multiview/tmv_homogeneous.h"

/// The relative pose of two calibrated views (Nister, "An efficient solution to the five-point
/// relative pose problem", 2004). Lists of the wrong length are reported as failed assertions.
namespace EssentialMatrix5ptAlgo {

/// Up to ten matrices of norm sqrt(2) with (K1^-1 x1)^T E (K0^-1 x0) = 0 for the five pairs. False,
/// with `solutions` unchanged, for too few pairs or degenerate input. Allocates only that list.
bool ComputeE(tmv_points_2d x0, tmv_points_2d x1, const tnl_matrix_3x3& K0,
              const tnl_matrix_3x3& K1, std::vector<tnl_matrix_3x3>& solutions);

/// P0 = [I | 0] and P1 = [R | t], with |t| = 1, for which every correspondence lies in front of
/// both cameras; false when there is no such pose. The points have K^-1 applied.
bool CamerasFromE(const tnl_matrix_3x3& E, tmv_points_2d ideal1, tmv_points_2d ideal2,
                  tmv_camera& P0, tmv_camera& P1);

/// Divides each row by its pivot and clears the entries below it, without exchanging rows.
void ForwardEliminate(Eigen::Ref<tnl_matrix> M);

/// The 20 coefficients of a cubic in x, y and z.
using Cubic = tnl_vector_fixed<20>;
/// Between the lexicographic order in which products deliver the monomials (xxx, xxy, xxz, xx, xyy,
/// and so on down to 1) and the order in which the constraints are eliminated.
Cubic ToConstraintOrder(const Cubic& inProductOrder);
Cubic ToProductOrder(const Cubic& inConstraintOrder);

}  // namespace EssentialMatrix5ptAlgo
