#pragma once

#include "quarnel/Export.h"
#include "quarnel/base/Point.h"

namespace quarnel::gis {

/// A WGS 84 position in degrees and metres, each part of which may be unknown. The vertical datum
/// of the altitude is not stored: it travels beside the value.
///
/// The getters with out-parameters return false, writing nothing, unless all that they would write
/// is set. The plain getters return the stored values whether set or not.
class QUARNEL_API GeoCoordinate {
public:
    GeoCoordinate() = default;
    GeoCoordinate(double latitude, double longitude) { set(latitude, longitude); }
    GeoCoordinate(double latitude, double longitude, double altitude) {
        set(latitude, longitude, altitude);
    }
    /// In a point x is the longitude, y the latitude and z the altitude.
    GeoCoordinate(const quarnel::Point<double>& point, bool useAltitude) {
        set(point, useAltitude);
    }

    /// False, with nothing changed, outside [-90, 90].
    bool setLatitude(double latitude);
    /// Wraps the value into [-180, 180].
    void setLongitude(double longitude);
    void setAltitude(double altitude);
    /// False when the latitude is refused; the other parts are stored all the same.
    bool set(double latitude, double longitude);
    bool set(double latitude, double longitude, double altitude);
    bool set(const quarnel::Point<double>& point, bool useAltitude);
    /// Marks every part as unknown. The stored values stay.
    void clear() { _latitudeSet = _longitudeSet = _altitudeSet = false; }

    bool getLatitude(double& latitude) const;
    bool getLongitude(double& longitude) const;
    bool getAltitude(double& altitude) const;
    bool get(double& latitude, double& longitude) const;
    bool get(double& latitude, double& longitude, double& altitude) const;
    /// Leaves z as it is unless `useAltitude`.
    bool get(quarnel::Point<double>& point, bool useAltitude) const;

    double getLatitude() const { return _latitude; }
    double getLongitude() const { return _longitude; }
    double getAltitude() const { return _altitude; }
    /// z is the stored altitude, whatever the flag.
    quarnel::Point<double> getPoint(bool /*useAltitude*/) const {
        return {_longitude, _latitude, _altitude};
    }

    bool isLatitudeSet() const { return _latitudeSet; }
    bool isLongitudeSet() const { return _longitudeSet; }
    bool isAltitudeSet() const { return _altitudeSet; }
    bool areAllCoordinatesSet() const { return _latitudeSet && _longitudeSet && _altitudeSet; }

private:
    bool _latitudeSet = false;
    bool _longitudeSet = false;
    bool _altitudeSet = false;
    double _latitude = 0;
    double _longitude = 0;
    double _altitude = 0;
};

}  // namespace quarnel::gis
