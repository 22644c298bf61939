#pragma once

#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Homography.h"

namespace quarnel::vision::serial {

/// The map changes a side, a diagonal or the area of `region` by more than `tolerance`, as a share
/// of the larger value. Never with a tolerance of 0.
bool isTooDistorted(const Homography& map, const Rectangle& region, double tolerance);

/// The map turns one side of `region` against the opposite one, as it does across a horizon.
bool twists(const Homography& map, const Rectangle& region);

}  // namespace quarnel::vision::serial
