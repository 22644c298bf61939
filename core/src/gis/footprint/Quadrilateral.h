#pragma once

#include <array>
#include <cmath>
#include <span>

#include "quarnel/gis/GeoCoordinate.h"

namespace quarnel::gis {

/// Four corners in the plane of longitude and latitude.
class Quadrilateral {
public:
    /// The plane is centred on `meridian`, and cut open on the far side of the Earth.
    Quadrilateral(std::span<const GeoCoordinate> corners, double meridian) : _meridian(meridian) {
        for (std::size_t i = 0; i < 4; ++i) _corners[i] = project(corners[i]);
    }

    /// A footprint is small, but may lie across the antimeridian.
    static Quadrilateral ofFootprint(std::span<const GeoCoordinate> corners) {
        return {corners, corners[0].getLongitude()};
    }

    bool isConvex(bool& clockwise) const {
        const double first = turnAt(1);
        if (!(std::abs(first) > 0)) return false;
        clockwise = first < 0;
        for (const std::size_t i : {2, 3, 4}) {
            if (!(clockwise ? turnAt(i) < 0 : turnAt(i) > 0)) return false;
        }
        return true;
    }

    /// False unless convex.
    bool contains(const GeoCoordinate& coordinate) const {
        bool clockwise = false;
        if (!isConvex(clockwise)) return false;
        const Point<double> point = project(coordinate);
        for (std::size_t i = 0; i < 4; ++i) {
            const double side = (corner(i) - point).cross(corner(i + 1) - point).getZ();
            if (!(clockwise ? side <= 0 : side >= 0)) return false;
        }
        return true;
    }

private:
    Point<double> project(const GeoCoordinate& coordinate) const {
        return {std::remainder(coordinate.getLongitude() - _meridian, 360),
                coordinate.getLatitude()};
    }
    const Point<double>& corner(std::size_t i) const { return _corners[i % 4]; }
    double turnAt(std::size_t i) const {
        return (corner(i) - corner(i - 1)).cross(corner(i + 1) - corner(i)).getZ();
    }

    double _meridian;
    std::array<Point<double>, 4> _corners;
};

}  // namespace quarnel::gis
