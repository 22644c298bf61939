#pragma once

#include "libs/multiview/tmv_homogeneous.h"

namespace EpipolarLinearAlgo {

/// F with x1^T F x0 = 0, by the normalised eight-point algorithm: of rank 2 and unit norm.
///
/// Unequal lists and fewer than eight pairs are reported as failed assertions. Too few pairs give
/// one of the matrices that fit; unequal lists, and points that all coincide or are not finite,
/// give a matrix that is not a number.
tnl_matrix_3x3 ComputeF(tmv_points_2d x0, tmv_points_2d x1);

}  // namespace EpipolarLinearAlgo
