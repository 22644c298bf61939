#pragma once

#include "libs/multiview/tmv_homogeneous.h"

/// The orientation and focal length of a camera K R [I | -C] whose centre is known. Lists of the
/// wrong length are reported as failed assertions; points without a partner are then ignored.
/// A change of focal length scales fx and fy alike.
namespace ResectioningUtils {

/// The rotation that best aligns the directions to the world points with the image rays.
tnl_matrix_3x3 RotationFromCentre(tmv_points_2d x_Image, tmv_points_3d X_World,
                                  const tnl_matrix_3x3& K, const tnl_vector_3& C);

/// The focal length of least reprojection error; `K` is unchanged where the points give none.
void RefineFocalLength(tmv_points_2d x_Image, tmv_points_3d X_World, const tnl_matrix_3x3& R,
                       const tnl_vector_3& C, tnl_matrix_3x3& K);

/// The focal length at which the two rays make the angle of the two world points; of two, the one
/// nearer to that of `K`. False, with `K` unchanged, when there is none.
bool FocalLengthFromTwoPoints(tmv_points_2d x_Image, tmv_points_3d X_World, const tnl_vector_3& C,
                              tnl_matrix_3x3& K);

/// Both, starting from `K`: exactly from two points, and otherwise with the least reprojection
/// error.
void ResectWithKnownCentre(tmv_points_2d x_Image, tmv_points_3d X_World, const tnl_matrix_3x3& K,
                           const tnl_vector_3& C, tnl_matrix_3x3& Kout, tnl_matrix_3x3& Rout);

/// Improves a camera K R [I | -C] of which only K is known, to the least sum of squared
/// reprojection errors, each over its `sigma`. False, with the camera unchanged, when that does not
/// converge.
bool RefinePose(tmv_points_2d x_Image, tmv_points_3d X_World, std::span<const double> sigma,
                const tnl_matrix_3x3& K, tnl_matrix_3x3& R, tnl_vector_3& C);

}  // namespace ResectioningUtils
