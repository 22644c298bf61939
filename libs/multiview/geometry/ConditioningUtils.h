#pragma once

#include "libs/multiview/tmv_homogeneous.h"

/// Scaling and centring of image coordinates by C = [sx 0 tx; 0 sy ty; 0 0 1].
namespace ConditioningUtils {

/// Maps the image's width onto [-0.5, 0.5] and its centre to the origin; `aspect` is fy / fx.
tnl_matrix_3x3 ConditionerFromImage(int width, int height, double aspect);
/// Gives the points a zero mean and an RMS distance of sqrt(2). Not finite when they coincide.
tnl_matrix_3x3 ConditionerFromPoints(tmv_points_2d points);

/// Only sx, sy, tx and ty are applied. A C(2, 2) other than 1 is reported as a failed assertion.
tnl_vector_2 Condition(const tnl_matrix_3x3& C, const tnl_vector_2& point);
tnl_vector_3 Condition(const tnl_matrix_3x3& C, const tnl_vector_3& point);
void Condition(const tnl_matrix_3x3& C, std::span<tnl_vector_2> points);
void Condition(const tnl_matrix_3x3& C, std::span<tnl_vector_3> points);

}  // namespace ConditioningUtils
