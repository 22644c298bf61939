/*
 * Converts points between ECEF and east-north-up coordinates at one place. The constructor fixes
 * the origin and axes, and both conversions rely on the axes being perpendicular unit vectors.
 */
#pragma once

#include <cmath>

#include "core/src/gis/coordinates/Angles.h"
#include "quarnel/gis/GeoCoordinate.h"

namespace quarnel::gis {

/// The east-north-up frame at a point: its origin and its unit axes, all in ECEF.
struct LocalFrame {
    // Both arguments must describe the same point. At latitude 0 and longitude 0, east is (0, 1,
    // 0), north is (0, 0, 1) and up is (1, 0, 0).
    LocalFrame(const GeoCoordinate& place, const Point<double>& placeInECEF) : origin(placeInECEF) {
        const double latitude = toRadians(place.getLatitude());
        const double longitude = toRadians(place.getLongitude());
        const double sinLatitude = std::sin(latitude), cosLatitude = std::cos(latitude);
        const double sinLongitude = std::sin(longitude), cosLongitude = std::cos(longitude);
        east = {-sinLongitude, cosLongitude, 0};
        north = {-sinLatitude * cosLongitude, -sinLatitude * sinLongitude, cosLatitude};
        up = {cosLatitude * cosLongitude, cosLatitude * sinLongitude, sinLatitude};
    }

    Point<double> fromECEF(const Point<double>& ecef) const {
        const Point<double> offset = ecef - origin;
        return {east.dot(offset), north.dot(offset), up.dot(offset)};
    }

    // Undoes fromECEF, up to rounding, with no matrix to invert, as the axes are orthonormal.
    Point<double> toECEF(const Point<double>& enu) const {
        return origin + (east * enu.getX() + north * enu.getY() + up * enu.getZ());
    }

    Point<double> origin;
    Point<double> east;
    Point<double> north;
    Point<double> up;
};

}  // namespace quarnel::gis
