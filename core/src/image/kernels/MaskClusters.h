#pragma once

#include <vector>

#include "quarnel/image/Mask.h"

namespace quarnel::vision {

/// The bounds of the groups of pixels that equal `value`, ordered by the column and then the row of
/// the pixel that each group grew from.
std::vector<Rectangle> findClusters(const Mask& mask, bool value);

}  // namespace quarnel::vision
