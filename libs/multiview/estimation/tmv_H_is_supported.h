#pragma once

#include <vector>

#include "libs/multiview/tmv_homogeneous.h"

/// Whether `inliers` say where `H` takes the box around them, and not only where most of them lie,
/// as along a road or a shore.
bool tmv_H_is_supported(tmv_points_2d points1, tmv_points_2d points2,
                        const std::vector<bool>& inliers, const tnl_matrix_3x3& H);
