#pragma once

#include <vector>

#include "libs/multiview/tmv_homogeneous.h"

/// Takes those out of `inliers` that agree with `H` by chance, far from nearly all others. There,
/// few of very many mismatches bend the fit until it passes near them, and about as many miss it by
/// little more. False when there are none. A match's squared error is multiplied by its weight.
bool tmv_drop_strays_H(tmv_points_2d points1, tmv_points_2d points2,
                       std::span<const double> weights, const tnl_matrix_3x3& H,
                       std::vector<bool>& inliers);
