#pragma once

#include <algorithm>
#include <cmath>

#include "quarnel/base/Math.h"

namespace quarnel::gis {

constexpr double toRadians(double degrees) {
    return degrees / Math::DEGREES_IN_RADIAN;
}
constexpr double toDegrees(double radians) {
    return radians * Math::DEGREES_IN_RADIAN;
}

/// Brings degrees into [-180, 180], leaving both ends as they are.
inline double wrapTo180(double degrees) {
    if (degrees > 180) return std::fmod(degrees - 180, 360) - 180;
    if (degrees < -180) return 180 - std::fmod(-180 - degrees, 360);
    return degrees;
}

// Rounding can push a component of a unit vector just past 1.
inline double clampedAsin(double sine) {
    return std::asin(std::clamp(sine, -1.0, 1.0));
}

/// False for a value that is not a number.
constexpr bool isWithin(double value, double low, double high) {
    return value >= low && value <= high;
}

constexpr bool isOnEarth(double latitude, double longitude) {
    return isWithin(latitude, -90, 90) && isWithin(longitude, -180, 180);
}

}  // namespace quarnel::gis
