#pragma once

#include "libs/multiview/tmv_homogeneous.h"

/// [1 0 -cx; 0 1 -cy; 0 0 s], for the points' centroid and their RMS distance from it.
tnl_matrix_3x3 tmv_conditioning_2d(tmv_points_2d points);
tnl_matrix_3x3 tmv_conditioning_2d(tmv_homogeneous_points points);

// Least-squares transforms from `points1` onto `points2`, which allocate nothing. False, with the
// transform unchanged, for unequal lists, too few pairs, and points that all coincide or are not
// finite.

/// From four pairs or more, by the normalised direct linear transform. det H >= 0; its scale is
/// arbitrary. Also false for fewer than four different points in a list, and for a singular fit.
bool tmv_H_from_matches(tmv_homogeneous_points points1, tmv_homogeneous_points points2,
                        tnl_matrix_3x3& H);

/// How far `H`, fitted to these matches, may misplace the images of `places`: the standard
/// deviation of the worst, as the scatter of the matches and their distance from it let one expect.
/// Infinite where they do not determine `H`.
double tmv_H_uncertainty(tmv_homogeneous_points points1, tmv_homogeneous_points points2,
                         const tnl_matrix_3x3& H, tmv_points_2d places);

/// [a b tx; -b a ty; 0 0 1], from two pairs or more, by total least squares.
bool tmv_S_from_matches(tmv_homogeneous_points points1, tmv_homogeneous_points points2,
                        tnl_matrix_3x3& S);
