/*
 * Keeps a position on the globe as three separately flagged numbers. Latitudes outside [-90, 90]
 * are refused and longitudes wrapped, so only the latitude can make a setter fail. Setters for
 * several values pass each one to its own setter, and getters for several return false before
 * writing if one is missing.
 */
#include "quarnel/gis/GeoCoordinate.h"

#include "core/src/gis/coordinates/Angles.h"
#include "core/src/gis/coordinates/CopyIf.h"

namespace quarnel::gis {

bool GeoCoordinate::setLatitude(double latitude) {
    return storeIf(isWithin(latitude, -90, 90), _latitude, _latitudeSet, latitude);
}

void GeoCoordinate::setLongitude(double longitude) {
    _longitude = wrapTo180(longitude);
    _longitudeSet = true;
}

void GeoCoordinate::setAltitude(double altitude) {
    _altitude = altitude;
    _altitudeSet = true;
}

bool GeoCoordinate::set(double latitude, double longitude) {
    // Goes in even if the latitude is then refused: (95, 10) returns false, with longitude 10 and
    // the former latitude.
    setLongitude(longitude);
    return setLatitude(latitude);
}

bool GeoCoordinate::set(double latitude, double longitude, double altitude) {
    setAltitude(altitude);
    return set(latitude, longitude);
}

bool GeoCoordinate::set(const Point<double>& point, bool useAltitude) {
    if (useAltitude) setAltitude(point.getZ());
    return set(point.getY(), point.getX());
}

bool GeoCoordinate::getLatitude(double& latitude) const {
    return copyIf(_latitudeSet, latitude, _latitude);
}

bool GeoCoordinate::getLongitude(double& longitude) const {
    return copyIf(_longitudeSet, longitude, _longitude);
}

bool GeoCoordinate::getAltitude(double& altitude) const {
    return copyIf(_altitudeSet, altitude, _altitude);
}

bool GeoCoordinate::get(double& latitude, double& longitude) const {
    // getLatitude() tests its own flag, so only the longitude's needs a look ahead.
    return _longitudeSet && getLatitude(latitude) && getLongitude(longitude);
}

bool GeoCoordinate::get(double& latitude, double& longitude, double& altitude) const {
    return _altitudeSet && get(latitude, longitude) && getAltitude(altitude);
}

bool GeoCoordinate::get(Point<double>& point, bool useAltitude) const {
    if (!_latitudeSet || !_longitudeSet || (useAltitude && !_altitudeSet)) return false;
    // Passing z back in keeps it when the altitude is not wanted.
    point.set(_longitude, _latitude, useAltitude ? _altitude : point.getZ());
    return true;
}

}  // namespace quarnel::gis
