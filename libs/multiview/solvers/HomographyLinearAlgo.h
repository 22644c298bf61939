#pragma once

#include "libs/multiview/tmv_homogeneous.h"

namespace HomographyLinearAlgo {

/// H with x1 ~ H x0, by the normalised direct linear transform: of unit norm, with H(2, 2) >= 0.
/// More than seven pairs are fitted twice, the second time weighed by what their errors do to the
/// equations. Allocates nothing.
///
/// Unequal lists and fewer than four pairs are reported as failed assertions. They give a matrix
/// that is not a number, as do points that all coincide or are not finite.
tnl_matrix_3x3 ComputeDLT(tmv_points_2d x0, tmv_points_2d x1);

}  // namespace HomographyLinearAlgo
