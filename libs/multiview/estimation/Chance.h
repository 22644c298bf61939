#pragma once

#include <functional>
#include <vector>

#include "libs/multiview/tmv_homogeneous.h"

/// In how many places the points lie, which may each err by `reach`. Those that repeat another, as
/// where a corner was found at several scales, are no evidence of their own.
int CountPlaces(tmv_points_2d points, double reach);

/// Whether as many as `hits` of `places` would agree by chance less than once in 1 / `risk`
/// searches, each through `tries` hypotheses, when `chance` is that of one.
bool IsBeyondChance(int hits, int places, double chance, double tries, double risk = 0.001);

/// The chance that a mismatch's squared error is below `threshold`, by how densely those of some
/// mismatches lie, though none of them may be as small. Errors spread over a plane, but no farther
/// than `width` to one side. Those below `least` were left out.
double ChanceOfInlier(std::vector<double> squaredErrors, double threshold, double width,
                      double least = 0);

/// The same for the matches of a search, of which `squaredError(i, j)` is that of one with the
/// place of the i-th and the partner of the j-th. About as many as `pairs` of these are looked at.
double ChanceOfMismatch(int size, const std::function<double(int, int)>& squaredError,
                        double threshold, double width, int pairs = 6000);
