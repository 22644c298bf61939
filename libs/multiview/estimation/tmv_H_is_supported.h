#pragma once

#include <functional>
#include <vector>

#include "libs/multiview/tmv_homogeneous.h"

/// Whether `H` holds all over the picture, and not only where most of its inliers lie, as along a
/// road or a shore. False where their errors leave much open, and where it rests on so few of them
/// that mismatches may agree as well. `chance()` is that of a mismatch to agree with `H`, and
/// called only when that matters.
bool tmv_H_is_supported(tmv_points_2d points1, tmv_points_2d points2,
                        const std::vector<bool>& inliers, const tnl_matrix_3x3& H,
                        const std::function<double()>& chance);
