#pragma once

#include <functional>
#include <vector>

#include "libs/multiview/tmv_homogeneous.h"

/// In how many places the points lie, which may each err by `reach`. Those that repeat another, as
/// where a corner was found at several scales, are no evidence of their own.
int CountPlaces(tmv_points_2d points, double reach);

/// Whether as many as `hits` of `places` would hardly agree by chance in a search through `tries`
/// hypotheses, when `chance` is that of one.
bool IsBeyondChance(int hits, int places, double chance, double tries);

/// The chance that a mismatch's squared error is below `threshold`, by how densely the errors of
/// mismatches lie, though none of them may be as small. They are distances from a line or, in two
/// `dimensions`, from a point. `squaredError(i, j)` is that of a match with the place of the i-th
/// and the partner of the j-th; about as many as `pairs` of these are looked at.
double ChanceOfMismatch(int size, const std::function<double(int, int)>& squaredError,
                        double threshold, int dimensions, int pairs);
