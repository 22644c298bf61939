#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <span>

#include "core/src/gis/coordinates/Angles.h"
#include "quarnel/gis/GeoCoordinate.h"

namespace quarnel::gis {

/// Four corners in a plane with east to the right and north up.
class Quadrilateral {
public:
    /// Of any size, in the plane of longitude and latitude. What would span more than half the
    /// Earth lies across the antimeridian.
    explicit Quadrilateral(std::span<const GeoCoordinate> corners) : Quadrilateral(corners, 0, 0) {
        const auto [west, east] = std::ranges::minmax(_corners, {}, &Point<double>::getX);
        if (east.getX() - west.getX() > 180) {
            *this = {corners, corners[0].getLongitude(), 0};
        }
    }

    /// A footprint is small, but may lie across the antimeridian or over a pole.
    static Quadrilateral ofFootprint(std::span<const GeoCoordinate> corners) {
        constexpr double kPolarLatitude = 60;
        const double latitude = corners[0].getLatitude();
        const int pole = latitude > kPolarLatitude ? 1 : latitude < -kPolarLatitude ? -1 : 0;
        return {corners, corners[0].getLongitude(), pole};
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
    /// The plane is centred on `meridian`, and either cut open on the far side of the Earth or
    /// touches it at a pole.
    Quadrilateral(std::span<const GeoCoordinate> corners, double meridian, int pole)
        : _meridian(meridian), _pole(pole) {
        for (std::size_t i = 0; i < 4; ++i) _corners[i] = project(corners[i]);
    }

    Point<double> project(const GeoCoordinate& coordinate) const {
        const double longitude = std::remainder(coordinate.getLongitude() - _meridian, 360);
        if (_pole == 0) return {longitude, coordinate.getLatitude()};
        // The gnomonic projection, in which the shortest ways are straight.
        const double latitude = _pole * coordinate.getLatitude();
        if (!(latitude > 0)) return {NAN, NAN};  // the other half of the Earth
        const double fromPole = 1 / std::tan(toRadians(latitude));
        return {fromPole * std::sin(toRadians(longitude)),
                -_pole * fromPole * std::cos(toRadians(longitude))};
    }
    const Point<double>& corner(std::size_t i) const { return _corners[i % 4]; }
    double turnAt(std::size_t i) const {
        return (corner(i) - corner(i - 1)).cross(corner(i + 1) - corner(i)).getZ();
    }

    double _meridian;
    int _pole;  ///< 1 north, -1 south, 0 none.
    std::array<Point<double>, 4> _corners;
};

}  // namespace quarnel::gis
