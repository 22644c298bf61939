/*
 * Holds the values of a point, where setting a height or a measure also extends the type code.
 */
#include "quarnel/gis/Point.h"

#include <cmath>

#include "quarnel/gis/GeoCoordinate.h"

namespace quarnel::gis {

Point::Point(const GeoCoordinate& coordinate) : Point() {
    double latitude, longitude, altitude;
    // The uninitialised locals are not used when get() fails.
    if (!coordinate.get(latitude, longitude)) return;
    set(longitude, latitude);
    if (coordinate.getAltitude(altitude)) setZ(altitude);
}

Point::Point(const quarnel::Point<double>& point) : Point(point.getX(), point.getY()) {
    if (point.getZ() != 0) setZ(point.getZ());
}

void Point::set(double x, double y) {
    _x = x;
    _y = y;
    _isEmpty = false;
}

void Point::set(double x, double y, double z) {
    set(x, y);
    setZ(z);
}

void Point::set(double x, double y, double z, double m) {
    set(x, y, z);
    setM(m);
}

void Point::setZ(double z) {
    // Together with setM() this ends at POINT_ZM whichever of the two is called first.
    _type = isMeasured() ? POINT_ZM : POINT_Z;
    _z = z;
    _isEmpty = false;
}

void Point::setM(double m) {
    _type = is3D() ? POINT_ZM : POINT_M;
    _m = m;
    _isEmpty = false;
}

bool Point::operator==(const Point& other) const {
    return _isEmpty == other._isEmpty && _type == other._type && equals2D(other) &&
           _z == other._z && _m == other._m;
}

double Point::distance2D(const Point& other) const {
    // The -1 stands apart from the 0 between equal points, so code that adds up distances must
    // leave out empty points.
    return _isEmpty || other._isEmpty ? -1 : std::hypot(_x - other._x, _y - other._y);
}

void Point::alignMembers() {
    if (!is3D()) _z = 0;
    if (!isMeasured()) _m = 0;
}

}  // namespace quarnel::gis
