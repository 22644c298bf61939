#pragma once

#include "libs/multiview/tmv_homogeneous.h"

namespace quarnel::vision {

/// The share of a frame that stays in view under the similarity that takes most of `pts0` to
/// `pts1`; 1 for fewer than ten pairs. The same input always gives the same result.
double estimateOverlap(int width, int height, tmv_points_2d pts0, tmv_points_2d pts1);

}  // namespace quarnel::vision
