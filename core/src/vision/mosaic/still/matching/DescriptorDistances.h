#pragma once

#include <span>

#include "libs/imagecore/features/tic_keypoint.h"

namespace quarnel::vision::sim {

/// Writes the squared Euclidean distance between `descriptor` and each of `others`.
void measureDistances(const tic_descriptor& descriptor, std::span<const tic_descriptor> others,
                      int* distances);

}  // namespace quarnel::vision::sim
