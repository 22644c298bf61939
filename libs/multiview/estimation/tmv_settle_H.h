#pragma once

#include <span>
#include <vector>

#include "libs/multiview/tmv_homogeneous.h"

/// Judges the matches on which a homography depends most by those that it has of the others. One
/// far from the rest bends the fit until that passes near it, right or wrong, and is missed where
/// the rest leave the fit free. `inliers` then tells which to fit to; false when it was right
/// already.
///
/// `H` fits the inliers so far. A match's squared errors are multiplied by its weight.
bool tmv_settle_H(tmv_points_2d points1, tmv_points_2d points2, std::span<const double> weights,
                  const tnl_matrix_3x3& H, std::vector<bool>& inliers);
