#pragma once

#include "libs/multiview/camera_matrix.h"
#include "libs/multiview/tmv_homogeneous.h"

// A plane (a, b, c, d) holds the points with a X + b Y + c Z + d = 0.

/// The same plane with a unit normal.
tnl_vector_4 NormalisePlane(const tnl_vector_4& plane);

/// Maps the image in `P0` of a point of the plane onto its image in `P1`. Not finite for a plane
/// through the first centre.
tnl_matrix_3x3 PlaneInducedHomography(const tmv_camera& P0, const tmv_camera& P1,
                                      const tnl_vector_4& plane);

/// The plane through three of the points for which the `fraction` quantile of all distances is
/// least, among at most `maxSamples` repeatable samples. Its normal has unit length.
///
/// Zero for points in a line, also where only their errors take them off it, and for those that lie
/// about as far across their best plane as along it; also, after a failed assertion, for fewer than
/// three points, no samples, or a fraction outside [0, 1).
tnl_vector_4 FitPlaneLeastQuantile(tmv_points_3d points, double fraction, int maxSamples);
