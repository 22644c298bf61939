#pragma once

#include <bitset>
#include <cstdint>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/Size.h"
#include "quarnel/gis/GeoCoordinate.h"
#include "quarnel/gis/Geodesy.h"
#include "quarnel/image/Matrix.h"

namespace quarnel::gis {

/// The camera geometry of one frame. Any field may be missing: its getter then returns false and
/// writes nothing. Angles are in degrees.
///
/// The camera's x axis is the boresight, y points to the right of the image and z to its bottom.
/// Rz(azimuth) Ry(elevation) Rx(roll) turns camera vectors into north-east-down ones, so azimuth
/// runs clockwise from north and a camera that looks straight down has elevation -90.
class QUARNEL_API CameraMetadata {
public:
    enum FieldEnum : int {
        TIMESTAMP = 0,
        NAME = 1,
        FOV_HORIZONTAL = 2,
        FOV_VERTICAL = 3,
        CAMERA_LOCATION = 4,
        CAMERA_AZIMUTH_ANGLE = 5,
        CAMERA_ELEVATION_ANGLE = 6,
        CAMERA_ROLL_ANGLE = 7,
        IMAGE_CENTER = 8,
        IMAGE_UPPER_LEFT = 9,
        IMAGE_UPPER_RIGHT = 10,
        IMAGE_LOWER_RIGHT = 11,
        IMAGE_LOWER_LEFT = 12,
        SENSOR_VERTICAL_DATUM = 13,
        FRAME_CENTER_VERTICAL_DATUM = 14,
        CAMERA_COVARIANCE = 15,
    };
    static constexpr unsigned int FIELD_COUNT = 16;

    bool isSet(FieldEnum field) const { return isField(field) && _isSet[field]; }
    /// Location, all three angles and both fields of view.
    bool isCameraPoseSet() const;
    bool areFourCornersSet(bool includeCenter) const;
    void clear() { _isSet.reset(); }
    void clear(FieldEnum field);

    // Identity

    void setTimestamp(std::uint64_t timestamp) { store(TIMESTAMP, _timestamp, timestamp); }
    bool getTimestamp(unsigned long& timestamp) const {
        return load(TIMESTAMP, _timestamp, timestamp);
    }
    bool getTimestamp(unsigned long long& timestamp) const {
        return load(TIMESTAMP, _timestamp, timestamp);
    }
    bool isTimestampSet() const { return isSet(TIMESTAMP); }

    void setName(const std::string& name) { store(NAME, _name, name); }
    bool getName(std::string& name) const { return load(NAME, _name, name); }
    bool isNameSet() const { return isSet(NAME); }

    // Fields of view. The setters refuse values outside [0, 360].

    bool setFOVHorizontal(double angle);
    bool getFOVHorizontal(double& angle) const {
        return load(FOV_HORIZONTAL, _fovHorizontal, angle);
    }
    bool isFOVHorizontalSet() const { return isSet(FOV_HORIZONTAL); }

    bool setFOVVertical(double angle);
    bool getFOVVertical(double& angle) const { return load(FOV_VERTICAL, _fovVertical, angle); }
    bool isFOVVerticalSet() const { return isSet(FOV_VERTICAL); }

    /// That of a broadcast picture with as many rows, and otherwise of square pixels.
    static double guessDisplayAspectRatio(const Size& size);

    // Pose

    void setCameraLocation(const GeoCoordinate& point) { store(CAMERA_LOCATION, _location, point); }
    bool getCameraLocation(GeoCoordinate& point) const {
        return load(CAMERA_LOCATION, _location, point);
    }
    bool isCameraLocationSet() const { return isSet(CAMERA_LOCATION); }

    /// Wrapped into [0, 360].
    void setCameraAzimuthAngle(double angle);
    bool getCameraAzimuthAngle(double& angle) const {
        return load(CAMERA_AZIMUTH_ANGLE, _azimuth, angle);
    }
    bool isCameraAzimuthAngleSet() const { return isSet(CAMERA_AZIMUTH_ANGLE); }

    /// Wrapped into [-180, 180].
    void setCameraElevationAngle(double angle);
    bool getCameraElevationAngle(double& angle) const {
        return load(CAMERA_ELEVATION_ANGLE, _elevation, angle);
    }
    bool isCameraElevationAngleSet() const { return isSet(CAMERA_ELEVATION_ANGLE); }

    /// Wrapped into [-180, 180].
    void setCameraRollAngle(double angle);
    bool getCameraRollAngle(double& angle) const { return load(CAMERA_ROLL_ANGLE, _roll, angle); }
    bool isCameraRollAngleSet() const { return isSet(CAMERA_ROLL_ANGLE); }

    /// Sets the three angles from the sensor's attitude on its platform and the platform's own.
    bool setCameraRotationFromRelativeAngles(double relativeAzimuth, double relativeElevation,
                                             double relativeRoll, double platformHeading,
                                             double platformPitch, double platformRoll);
    /// The inverse, with azimuth and roll in [0, 360]. Needs azimuth and elevation.
    bool getCameraRelativeAngles(double& relativeAzimuth, double& relativeElevation,
                                 double& relativeRoll, double platformHeading, double platformPitch,
                                 double platformRoll) const;
    /// Turns the camera to the right and upwards by fractions of its fields of view.
    bool shiftFieldOfView(double horizontalFraction, double verticalFraction);

    /// Of the position (three rows), horizontal field of view, azimuth, elevation and roll. False
    /// unless 7 x 7, symmetric and without a negative variance.
    bool setCameraCovariance(const Matrix<double>& covariance);
    bool getCameraCovariance(Matrix<double>& covariance) const {
        return load(CAMERA_COVARIANCE, _covariance, covariance);
    }
    bool isCameraCovarianceSet() const { return isSet(CAMERA_COVARIANCE); }

    // Where the image falls on the ground

    void setImageCenter(const GeoCoordinate& point) { store(IMAGE_CENTER, _center, point); }
    bool getImageCenter(GeoCoordinate& point) const { return load(IMAGE_CENTER, _center, point); }
    bool isImageCenterSet() const { return isSet(IMAGE_CENTER); }

    void setImageUpperLeft(const GeoCoordinate& point) {
        store(IMAGE_UPPER_LEFT, _upperLeft, point);
    }
    bool getImageUpperLeft(GeoCoordinate& point) const {
        return load(IMAGE_UPPER_LEFT, _upperLeft, point);
    }
    bool isImageUpperLeftSet() const { return isSet(IMAGE_UPPER_LEFT); }

    void setImageUpperRight(const GeoCoordinate& point) {
        store(IMAGE_UPPER_RIGHT, _upperRight, point);
    }
    bool getImageUpperRight(GeoCoordinate& point) const {
        return load(IMAGE_UPPER_RIGHT, _upperRight, point);
    }
    bool isImageUpperRightSet() const { return isSet(IMAGE_UPPER_RIGHT); }

    void setImageLowerRight(const GeoCoordinate& point) {
        store(IMAGE_LOWER_RIGHT, _lowerRight, point);
    }
    bool getImageLowerRight(GeoCoordinate& point) const {
        return load(IMAGE_LOWER_RIGHT, _lowerRight, point);
    }
    bool isImageLowerRightSet() const { return isSet(IMAGE_LOWER_RIGHT); }

    void setImageLowerLeft(const GeoCoordinate& point) {
        store(IMAGE_LOWER_LEFT, _lowerLeft, point);
    }
    bool getImageLowerLeft(GeoCoordinate& point) const {
        return load(IMAGE_LOWER_LEFT, _lowerLeft, point);
    }
    bool isImageLowerLeftSet() const { return isSet(IMAGE_LOWER_LEFT); }

    // The datums of the camera altitude and of the ground altitudes; `GEOID` until they are set

    void setSensorVerticalDatum(Geodesy::VerticalDatumEnum datum) {
        store(SENSOR_VERTICAL_DATUM, _sensorDatum, datum);
    }
    bool getSensorVerticalDatum(Geodesy::VerticalDatumEnum& datum) const {
        return load(SENSOR_VERTICAL_DATUM, _sensorDatum, datum);
    }
    Geodesy::VerticalDatumEnum getSensorVerticalDatum() const { return _sensorDatum; }
    bool isSensorVerticalDatumSet() const { return isSet(SENSOR_VERTICAL_DATUM); }

    void setFrameCenterVerticalDatum(Geodesy::VerticalDatumEnum datum) {
        store(FRAME_CENTER_VERTICAL_DATUM, _frameCenterDatum, datum);
    }
    bool getFrameCenterVerticalDatum(Geodesy::VerticalDatumEnum& datum) const {
        return load(FRAME_CENTER_VERTICAL_DATUM, _frameCenterDatum, datum);
    }
    Geodesy::VerticalDatumEnum getFrameCenterVerticalDatum() const { return _frameCenterDatum; }
    bool isFrameCenterVerticalDatumSet() const { return isSet(FRAME_CENTER_VERTICAL_DATUM); }

private:
    static bool isField(FieldEnum field) { return static_cast<unsigned int>(field) < FIELD_COUNT; }

    template <class T>
    void store(FieldEnum field, T& member, const T& value) {
        member = value;
        _isSet[field] = true;
    }

    template <class T, class Value>
    bool load(FieldEnum field, const T& member, Value& value) const {
        if (_isSet[field]) value = member;
        return _isSet[field];
    }

    std::bitset<FIELD_COUNT> _isSet;
    std::uint64_t _timestamp = 0;
    std::string _name;
    double _fovVertical = 0;
    double _fovHorizontal = 0;
    GeoCoordinate _location;
    double _azimuth = 0;
    double _elevation = 0;
    double _roll = 0;
    GeoCoordinate _center;
    GeoCoordinate _upperLeft;
    GeoCoordinate _upperRight;
    GeoCoordinate _lowerRight;
    GeoCoordinate _lowerLeft;
    Geodesy::VerticalDatumEnum _sensorDatum = Geodesy::GEOID;
    Geodesy::VerticalDatumEnum _frameCenterDatum = Geodesy::GEOID;
    Matrix<double> _covariance;
};

}  // namespace quarnel::gis
