#pragma once

#include <algorithm>
#include <cmath>

namespace Fenra {

/// Truncates toward zero. What is huge or not a number lands far outside any image, yet near enough
/// for a few such values to be added without overflow.
inline int ToPixel(double coordinate) {
    constexpr double kFar = 1 << 26;
    return static_cast<int>(std::isnan(coordinate) ? -kFar : std::clamp(coordinate, -kFar, kFar));
}

inline int RoundToPixel(double coordinate) {
    return ToPixel(std::floor(coordinate + 0.5));
}

}  // namespace Fenra
