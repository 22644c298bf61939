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

// The way from a camera to a target. Both angles are in degrees, the azimuth clockwise from north
// and the lookdown angle positive below the horizontal.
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
    // The negated comparison refuses a NaN range as well as a short one, and keeps the division by
    // `range` below away from zero.
    if (!(range > kShortestRange)) return std::nullopt;
    // In NED, x is north, y east and z down. A target 1000 m east of the camera and 1000 m below
    // it gives azimuth 90, lookdown angle 45 and a range of about 1414 m.
    return LineOfSight{toDegrees(std::atan2(ned.getY(), ned.getX())),
                       toDegrees(clampedAsin(ned.getZ() / range)), range};
}

/// The datum that `datum` amounts to with the data that `earth` has.
Geodesy::VerticalDatumEnum effectiveDatum(const Geodesy& earth, Geodesy::VerticalDatumEnum datum) {
    // The order of the two tests matters: without terrain AGL becomes GEOID, and without a geoid
    // that in turn becomes ELLIPSOID.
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

// Keeps the pointer and not a copy, so the geodesy must outlive its use here. Null is accepted:
// `earthOf` then supplies a bare ellipsoid.
bool FourCorners::initialize(const Geodesy* geodesy) {
    reset();
    _geodesy = geodesy;
    _initialized = true;
    return true;
}

// Clears the results and the camera only. The settings, the mode, the geodesy and the initialized
// flag stay as they are.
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
    // METADATA_CORNERS falls back to the frame centre when the corners are not all set, and to the
    // pose when there is no centre either. A centre that is set but cannot be used makes the
    // update fail; the pose is not tried after it.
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
    // The camera's rotation has to be composed from platform and sensor angles first; if that
    // fails, `update` is not called and the earlier footprint stays.
    return metadata.setCameraRotationFromRelativeAngles(relativeAzimuth, relativeElevation,
                                                        relativeRoll, platformHeading,
                                                        platformPitch, platformRoll) &&
           update(metadata);
}

bool FourCorners::update(double latitude, double longitude, double altitude, double platformHeading,
                         double platformPitch, double platformRoll, double relativeAzimuth,
                         double relativeElevation, double relativeRoll, double horizontalFOV,
                         double verticalFOV, Geodesy::VerticalDatumEnum sensorDatum) {
    // This overload takes radians, and its relative elevation has the opposite sign to that of the
    // overload in degrees. The altitude passes through unchanged.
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
    // Both ends of the line must be in one datum, so the centre is brought to the sensor's. The
    // outputs are written only on success, and the stored footprint is not touched.
    if (!_initialized || !earth.convertHeight(target, frameCenterDatum, sensorDatum)) return false;
    const auto sight = getLineOfSight(earth, cameraLocation, target, sensorDatum);
    if (!sight) return false;
    lookdownAngle = sight->lookdownAngle;
    slantRange = sight->slantRange;
    return true;
}

bool FourCorners::updateFromPose(const CameraMetadata& metadata) {
    // `setOrigin` must run first, because `setCamera` derives its heights from the origin and
    // datum set there, and the rays cast below need both.
    if (!setOrigin(metadata) || !setCamera(metadata)) return false;
    _positions[CENTER] = cast(0, 0);
    castCorners();
    return true;
}

bool FourCorners::updateFromFrameCenter(const CameraMetadata& metadata) {
    if (!aimAtFrameCenter(metadata)) return false;
    castCorners();
    return true;
}

void FourCorners::updateFromCorners(const CameraMetadata& metadata) {
    // The corners are usable without a camera, so a failure here does not fail the update. The
    // camera is emptied so that no half-filled one is left behind.
    if (!aimAtFrameCenter(metadata)) _camera = Camera();
    const Geodesy& earth = earthOf(_geodesy);
    const Geodesy::VerticalDatumEnum groundDatum = metadata.getFrameCenterVerticalDatum();
    // Aiming may have replaced the datum by its effective one and lowered the camera. The stated
    // corners need neither, so the datum and the camera location are read afresh from the
    // metadata.
    _datum = metadata.getSensorVerticalDatum();

    GeoCoordinate camera, center;
    metadata.getCameraLocation(camera);
    metadata.getImageCenter(center);
    // The height for corners that state none: the centre's own altitude, or else the ground at the
    // centre, which is zero AGL.
    const double level =
        earth.getHeight(center, center.isAltitudeSet() ? groundDatum : Geodesy::AGL, _datum);

    for (const ImagePoint& point : kImagePoints) {
        GeoCoordinate ground;
        (metadata.*point.get)(ground);
        ground.setAltitude(ground.isAltitudeSet() ? earth.getHeight(ground, groundDatum, _datum)
                                                  : level);
        const auto sight = camera.areAllCoordinatesSet()
                               ? getLineOfSight(earth, camera, ground, _datum)
                               : std::nullopt;
        // A corner without a line of sight is still valid; its range and lookdown angle are then
        // 0.
        _positions[point.position] = {true, ground, sight ? sight->slantRange : 0,
                                      sight ? sight->lookdownAngle : 0};
    }
    measureEdges();
}

bool FourCorners::setOrigin(const CameraMetadata& metadata) {
    if (!metadata.isCameraPoseSet()) return false;
    metadata.getCameraLocation(_camera.origin);
    // The camera persists between updates, so an offset left by an earlier frame centre would
    // otherwise shift this footprint.
    _camera.groundOffset = 0;
    _datum = effectiveDatum(earthOf(_geodesy), metadata.getSensorVerticalDatum());
    return _camera.origin.isAltitudeSet();
}

// The centre is on the ground that the rays will meet. Where the terrain is not known, that is at
// sea level, so the camera is lowered by the centre's altitude, and what it sees lifted again. All
// heights are the metadata's then, and so is their datum.
void FourCorners::groundFrameCenter(GeoCoordinate& center, const CameraMetadata& metadata) {
    const Geodesy& earth = earthOf(_geodesy);
    const bool hasAltitude = center.isAltitudeSet();
    const double stated = earth.getHeight(center, metadata.getFrameCenterVerticalDatum(), _datum);
    // Zero height above ground, expressed in `_datum`, gives the level of the ground at the
    // centre.
    center.setAltitude(0);
    center.setAltitude(earth.getHeight(center, Geodesy::AGL, _datum));
    if (!hasAltitude) return;
    _camera.groundOffset = stated - center.getAltitude();
    if (_datum != Geodesy::AGL && !isTerrainKnown(earth, center)) {
        // With no terrain, heights above the geoid, a centre stated at 320 m and a camera at 1500
        // m, the ground is at 0, the offset is 320 and the camera drops to 1180. Their height
        // difference is kept, and `lifted` adds the 320 back to the results.
        _camera.origin.setAltitude(_camera.origin.getAltitude() - _camera.groundOffset);
        metadata.getSensorVerticalDatum(_datum);
    }
}

// Takes the metadata by value because the angles are overwritten with those of the line to the
// centre before `setCamera` reads them.
bool FourCorners::aimAtFrameCenter(CameraMetadata metadata) {
    GeoCoordinate center;
    if (!setOrigin(metadata) || !metadata.getImageCenter(center)) return false;
    groundFrameCenter(center, metadata);
    // Must follow `groundFrameCenter`, which moves the centre and may move the camera as well.
    const auto sight = getLineOfSight(earthOf(_geodesy), _camera.origin, center, _datum);
    // The centre is too close to give a direction, so the angles of the metadata are used as they
    // are.
    if (!sight) return setCamera(metadata);
    _positions[CENTER] = {true, lifted(center), sight->slantRange, sight->lookdownAngle};

    double azimuth = 0, elevation = 0, roll = 0;
    metadata.getCameraAzimuthAngle(azimuth);
    metadata.getCameraElevationAngle(elevation);
    metadata.getCameraRollAngle(roll);
    // Looking straight down, the picture's orientation depends on the sum of azimuth and roll, so
    // that sum is kept. With azimuth 30, roll 5 and a line of sight at 210, the roll becomes -175,
    // and 210 - 175 is again 35.
    if (sight->lookdownAngle > kSteepestLookdown) {
        // The least error in the centre may turn the azimuth right round. The picture must not
        // turn with it.
        metadata.setCameraRollAngle(roll + azimuth - sight->azimuth);
    } else if (std::abs(elevation) > 90) {
        // A camera that has tilted past the nadir sees the same ground upside down.
        metadata.setCameraRollAngle(roll + 180);
    }
    metadata.setCameraAzimuthAngle(sight->azimuth);
    // Elevation counts upwards and lookdown downwards, hence the sign.
    metadata.setCameraElevationAngle(-sight->lookdownAngle);
    return setCamera(metadata);
}

bool FourCorners::setCamera(const CameraMetadata& metadata) {
    const Geodesy& earth = earthOf(_geodesy);
    const double height = earth.getEllipsoidHeight(_camera.origin, _datum);
    _camera.ellipsoidOrigin = _camera.origin;
    _camera.ellipsoidOrigin.setAltitude(height);
    _camera.heightAboveGround = earth.getHeight(_camera.origin, _datum, Geodesy::AGL);
    // The camera must be above the ground by more than the precision of the search. A NaN height
    // fails this test too.
    if (!(_camera.heightAboveGround > _settings.precision)) return false;

    // Over a coast that lies below the ellipsoid, a low camera does so too.
    const double radius = Geodesy::getNormal(_camera.origin.getLatitude());
    // The horizon dips by the angle whose cosine is radius / (radius + height). With a radius of
    // 6378137 m and a height of 1000 m the sine is about 0.0177, a dip of about 1 degree. A
    // negative height would push the cosine above 1 and make the root below NaN.
    const double horizonCosine = radius / (radius + std::max(height, 0.0));
    _camera.horizonSine = std::sqrt(1 - horizonCosine * horizonCosine);

    double horizontalFOV = 0, verticalFOV = 0;
    metadata.getFOVHorizontal(horizontalFOV);
    metadata.getFOVVertical(verticalFOV);
    // Half the field of view lies on either side of the axis: 60 degrees give tan 30, about 0.577.
    // A field of view that is not set leaves the tangent at 0, which `isKnown` reports.
    _camera.horizontalTangent = std::tan(toRadians(horizontalFOV) / 2);
    _camera.verticalTangent = std::tan(toRadians(verticalFOV) / 2);
    _camera.rotation = getAttitude(metadata);
    return true;
}

void FourCorners::castCorners() {
    for (const ImagePoint& corner : kImageCorners) {
        _positions[corner.position] = cast(corner.right, corner.down);
    }
    // An edge joins two corners, so this has to wait until the corners are in place.
    measureEdges();
}

void FourCorners::measureEdges() {
    const auto measure = [this](PositionEnum from, PositionEnum to) {
        EdgeStruct edge;
        edge.valid = getDistance(edge.length, from, to);
        return edge;
    };
    // The edges run round the picture in one direction, each starting at the corner where the one
    // before it ends.
    _edges[TOP] = measure(UPPER_LEFT, UPPER_RIGHT);
    _edges[BOTTOM] = measure(LOWER_RIGHT, LOWER_LEFT);
    _edges[LEFT] = measure(LOWER_LEFT, UPPER_LEFT);
    _edges[RIGHT] = measure(UPPER_RIGHT, LOWER_RIGHT);
}

FourCorners::PositionStruct FourCorners::cast(double right, double down) const {
    // The search works with the camera as `groundFrameCenter` left it, so the ground offset is
    // added to the location it finds.
    PositionStruct position = RaySearch(*this, _camera.ray(right, down)).run();
    position.location = lifted(position.location);
    return position;
}

GeoCoordinate FourCorners::lifted(GeoCoordinate ground) const {
    ground.setAltitude(ground.getAltitude() + _camera.groundOffset);
    return ground;
}

bool FourCorners::Camera::isKnown() const {
    return origin.areAllCoordinatesSet() && horizontalTangent != 0 && verticalTangent != 0;
}

Point<double> FourCorners::Camera::ray(double right, double down) const {
    // The components are forward, right and down in the camera's own axes, and 1 or -1 reaches the
    // edge of the picture. With a horizontal tangent of 0.577, right = 1 and down = 0 give (0.866,
    // 0.5, 0), which is 30 degrees off the axis.
    Point<double> direction(1, right * horizontalTangent, down * verticalTangent);
    direction.normalize();
    return rotation * direction;
}

}  // namespace quarnel::gis
