#pragma once

#include <algorithm>

namespace quarnel::vision::sim {

/// How a lens darkens its pictures towards their corners.
struct Falloff {
    /// What the logarithm of brightness loses by the square and by the fourth power of the distance
    /// from the middle, which is 1 in the corners.
    double square = 0;
    double fourth = 0;

    double getLoss(double squaredDistance) const {
        return std::max((square + fourth * squaredDistance) * squaredDistance, 0.0);
    }
    bool operator==(const Falloff&) const = default;
};

}  // namespace quarnel::vision::sim
