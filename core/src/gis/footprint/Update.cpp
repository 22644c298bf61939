// The members of FourCorners that compute a footprint.

#include <algorithm>
#include <optional>

#include "core/src/gis/camera/Attitude.h"
#include "core/src/gis/coordinates/Angles.h"
#include "core/src/gis/footprint/ImagePoints.h"
#include "core/src/gis/footprint/RaySearch.h"
#include "core/src/gis/geodesy/Earth.h"
#include "quarnel/gis/DigitalElevationModel.h"

namespace quarnel::gis {
namespace {

/// Above this, the direction to the frame centre does not tell the camera's azimuth.
constexpr double kSteepestLookdown = 89;

struct LineOfSight {
    double azimuth;
    double lookdownAngle;
    double slantRange;
};

/// Nothing when the two points are too close to give a direction.
std::optional<LineOfSight> getLineOfSight(const Geodesy& earth, const GeoCoordinate& camera,
                                          const GeoCoordinate& target,
                                          Geodesy::VerticalDatumEnum datum) {
    constexpr double kShortestRange = 0.01;
    const Point<double> ned = earth.convertGeodeticToNED(camera, target, datum);
    const double range = ned.getLength();
    if (!(range > kShortestRange)) return std::nullopt;
    return LineOfSight{toDegrees(std::atan2(ned.getY(), ned.getX())),
                       toDegrees(clampedAsin(ned.getZ() / range)), range};
}

/// The datum that `datum` amounts to with the data that `earth` has.
Geodesy::VerticalDatumEnum effectiveDatum(const Geodesy& earth, Geodesy::VerticalDatumEnum datum) {
    if (datum == Geodesy::AGL && !earth.usingDEM()) datum = Geodesy::GEOID;
    if (datum == Geodesy::GEOID && !earth.usingGeoid()) datum = Geodesy::ELLIPSOID;
    return datum;
}

bool isTerrainKnown(const Geodesy& earth, const GeoCoordinate& point) {
    DigitalElevationModel* terrain = earth.getDigitalElevationModel();
    double elevation = 0;
    return terrain &&
           terrain->getElevation(elevation, point.getLatitude(), point.getLongitude(), true);
}

}  // namespace

bool FourCorners::initialize(const Geodesy* geodesy) {
    reset();
    _geodesy = geodesy;
    _initialized = true;
    return true;
}

void FourCorners::reset() {
    _datum = Geodesy::GEOID;
    _camera = Camera();
    _positions = {};
    _edges = {};
}

bool FourCorners::update(const CameraMetadata& metadata) {
    if (!_initialized) return false;
    if (_mode == METADATA_CORNERS && metadata.areFourCornersSet(true)) {
        updateFromCorners(metadata);
        return true;
    }
    const bool prefersCenter = _mode == METADATA_CORNERS || _mode == FRAME_CENTER;
    if (prefersCenter && metadata.isImageCenterSet()) return updateFromFrameCenter(metadata);
    return updateFromPose(metadata);
}

bool FourCorners::update(const GeoCoordinate& cameraLocation, double platformHeading,
                         double platformPitch, double platformRoll, double relativeAzimuth,
                         double relativeElevation, double relativeRoll, double horizontalFOV,
                         double verticalFOV, Geodesy::VerticalDatumEnum sensorDatum) {
    CameraMetadata metadata;
    metadata.setCameraLocation(cameraLocation);
    metadata.setFOVHorizontal(horizontalFOV);
    metadata.setFOVVertical(verticalFOV);
    metadata.setSensorVerticalDatum(sensorDatum);
    return metadata.setCameraRotationFromRelativeAngles(relativeAzimuth, relativeElevation,
                                                        relativeRoll, platformHeading,
                                                        platformPitch, platformRoll) &&
           update(metadata);
}

bool FourCorners::update(double latitude, double longitude, double altitude, double platformHeading,
                         double platformPitch, double platformRoll, double relativeAzimuth,
                         double relativeElevation, double relativeRoll, double horizontalFOV,
                         double verticalFOV, Geodesy::VerticalDatumEnum sensorDatum) {
    return update({toDegrees(latitude), toDegrees(longitude), altitude}, toDegrees(platformHeading),
                  toDegrees(platformPitch), toDegrees(platformRoll), toDegrees(relativeAzimuth),
                  -toDegrees(relativeElevation), toDegrees(relativeRoll), toDegrees(horizontalFOV),
                  toDegrees(verticalFOV), sensorDatum);
}

bool FourCorners::calculateLookdownAngleFromFrameCenter(
    double& lookdownAngle, double& slantRange, const GeoCoordinate& cameraLocation,
    const GeoCoordinate& frameCenter, Geodesy::VerticalDatumEnum sensorDatum,
    Geodesy::VerticalDatumEnum frameCenterDatum) const {
    const Geodesy& earth = earthOf(_geodesy);
    GeoCoordinate target = frameCenter;
    if (!_initialized || !earth.convertHeight(target, frameCenterDatum, sensorDatum)) return false;
    const auto sight = getLineOfSight(earth, cameraLocation, target, sensorDatum);
    if (!sight) return false;
    lookdownAngle = sight->lookdownAngle;
    slantRange = sight->slantRange;
    return true;
}

bool FourCorners::updateFromPose(const CameraMetadata& metadata) {
    if (!setOrigin(metadata) || !setCamera(metadata)) return false;
    _positions[CENTER] = cast(0, 0);
    castCorners();
    return true;
}

bool FourCorners::updateFromFrameCenter(CameraMetadata metadata) {
    double adjustment = 0;
    if (!setOrigin(metadata) || !groundFrameCenter(metadata, adjustment)) return false;
    aimAtFrameCenter(metadata);
    if (!setCamera(metadata)) return false;
    castCorners();
    for (PositionStruct& position : _positions) {
        position.location.setAltitude(position.location.getAltitude() + adjustment);
    }
    return true;
}

void FourCorners::updateFromCorners(const CameraMetadata& metadata) {
    const Geodesy& earth = earthOf(_geodesy);
    const Geodesy::VerticalDatumEnum groundDatum = metadata.getFrameCenterVerticalDatum();
    _datum = metadata.getSensorVerticalDatum();

    GeoCoordinate center;
    metadata.getImageCenter(center);
    const bool fillsAltitudes = !center.isAltitudeSet() || (_geodesy && groundDatum != _datum);
    const double altitude =
        earth.getHeight(center, center.isAltitudeSet() ? groundDatum : Geodesy::AGL, _datum);

    for (const ImagePoint& point : kImagePoints) {
        PositionStruct& position = _positions[point.position];
        position.valid = (metadata.*point.get)(position.location);
        if (fillsAltitudes && point.position != CENTER && !position.location.isAltitudeSet()) {
            position.location.setAltitude(altitude);
        }
    }
}

bool FourCorners::setOrigin(const CameraMetadata& metadata) {
    if (!metadata.isCameraPoseSet()) return false;
    metadata.getCameraLocation(_camera.origin);
    _datum = effectiveDatum(earthOf(_geodesy), metadata.getSensorVerticalDatum());
    return true;
}

// Puts the centre on the ground that the rays will meet: on the terrain, or where that is not known
// at height 0 with the camera lowered to match. `adjustment` brings the results back to the
// centre's own altitude.
bool FourCorners::groundFrameCenter(CameraMetadata& metadata, double& adjustment) {
    GeoCoordinate center;
    metadata.getImageCenter(center);
    const bool hasAltitude = center.getAltitude(adjustment);
    center.setAltitude(0);

    if (hasAltitude && _datum != Geodesy::AGL && !isTerrainKnown(earthOf(_geodesy), center)) {
        if (!_camera.origin.isAltitudeSet()) return false;
        _camera.origin.setAltitude(_camera.origin.getAltitude() - adjustment);
        metadata.getSensorVerticalDatum(_datum);
    } else if (usingDigitalElevationModel()) {
        if (!_geodesy->convertHeight(center, Geodesy::AGL, _datum)) return false;
        if (hasAltitude) adjustment -= center.getAltitude();
    }
    metadata.setImageCenter(center);
    return true;
}

void FourCorners::aimAtFrameCenter(CameraMetadata& metadata) {
    GeoCoordinate center;
    metadata.getImageCenter(center);
    const auto sight = getLineOfSight(earthOf(_geodesy), _camera.origin, center, _datum);
    if (!sight) return;
    _positions[CENTER] = {true, center, sight->slantRange, sight->lookdownAngle};

    double azimuth = 0, elevation = 0, roll = 0;
    metadata.getCameraAzimuthAngle(azimuth);
    metadata.getCameraElevationAngle(elevation);
    metadata.getCameraRollAngle(roll);
    if (sight->lookdownAngle > kSteepestLookdown) {
        // The least error in the centre may turn the azimuth right round. The picture must not
        // turn with it.
        metadata.setCameraRollAngle(roll + azimuth - sight->azimuth);
    } else if (std::abs(elevation) > 90) {
        // A camera that has tilted past the nadir sees the same ground upside down.
        metadata.setCameraRollAngle(roll + 180);
    }
    metadata.setCameraAzimuthAngle(sight->azimuth);
    metadata.setCameraElevationAngle(-sight->lookdownAngle);
}

bool FourCorners::setCamera(const CameraMetadata& metadata) {
    const Geodesy& earth = earthOf(_geodesy);
    const double height = earth.getEllipsoidHeight(_camera.origin, _datum);
    _camera.ellipsoidOrigin = _camera.origin;
    _camera.ellipsoidOrigin.setAltitude(height);
    _camera.heightAboveGround = earth.getHeight(_camera.origin, _datum, Geodesy::AGL);
    if (!(_camera.heightAboveGround > _settings.precision)) return false;

    // Over a coast that lies below the ellipsoid, a low camera does so too.
    const double radius = Geodesy::getNormal(_camera.origin.getLatitude());
    const double horizonCosine = radius / (radius + std::max(height, 0.0));
    _camera.horizonSine = std::sqrt(1 - horizonCosine * horizonCosine);

    double horizontalFOV = 0, verticalFOV = 0;
    metadata.getFOVHorizontal(horizontalFOV);
    metadata.getFOVVertical(verticalFOV);
    _camera.horizontalTangent = std::tan(toRadians(horizontalFOV) / 2);
    _camera.verticalTangent = std::tan(toRadians(verticalFOV) / 2);
    _camera.rotation = getAttitude(metadata);
    return true;
}

void FourCorners::castCorners() {
    for (const ImagePoint& corner : kImageCorners) {
        _positions[corner.position] = cast(corner.right, corner.down);
    }
    const auto measure = [this](PositionEnum from, PositionEnum to) {
        EdgeStruct edge;
        edge.valid = getDistance(edge.length, from, to);
        return edge;
    };
    _edges[TOP] = measure(UPPER_LEFT, UPPER_RIGHT);
    _edges[BOTTOM] = measure(LOWER_RIGHT, LOWER_LEFT);
    _edges[LEFT] = measure(LOWER_LEFT, UPPER_LEFT);
    _edges[RIGHT] = measure(UPPER_RIGHT, LOWER_RIGHT);
}

FourCorners::PositionStruct FourCorners::cast(double right, double down) const {
    return RaySearch(*this, _camera.ray(right, down)).run();
}

bool FourCorners::Camera::isKnown() const {
    return origin.areAllCoordinatesSet() && horizontalTangent != 0 && verticalTangent != 0;
}

Point<double> FourCorners::Camera::ray(double right, double down) const {
    Point<double> direction(1, right * horizontalTangent, down * verticalTangent);
    direction.normalize();
    return rotation * direction;
}

}  // namespace quarnel::gis
