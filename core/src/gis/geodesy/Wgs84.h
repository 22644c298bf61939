/*
 * Holds the WGS 84 ellipsoid: its semi-major axis in metres, its flattening, and two values
 * derived from them.
 */
#pragma once

namespace quarnel::gis::wgs84 {

inline constexpr double kSemiMajorAxis = 6'378'137;
inline constexpr double kFlattening = 1 / 298.257223563;
inline constexpr double kSemiMinorAxis = kSemiMajorAxis * (1 - kFlattening);
inline constexpr double kEccentricitySquared = kFlattening * (2 - kFlattening);

}  // namespace quarnel::gis::wgs84
