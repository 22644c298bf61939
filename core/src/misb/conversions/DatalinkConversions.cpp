// The UAS Datalink set to and from a camera, and to the Predator set.

#include "core/src/misb/conversions/DatalinkCorners.h"
#include "quarnel/gis/FourCorners.h"
#include "quarnel/misb/PredatorMetadata.h"
#include "quarnel/misb/SecurityMetadata.h"
#include "quarnel/misb/UASDatalinkMetadata.h"

namespace quarnel::misb {
namespace {

using Camera = gis::CameraMetadata;
using Datalink = UASDatalinkMetadata;
using Predator = PredatorMetadata;
using AngleGetter = Datalink::StatusEnum (Datalink::*)(double&) const;
using HeightGetter = bool (Datalink::*)(double&) const;
using HeightSetter = bool (Datalink::*)(double);

// The values must run from 0 to 3: the loops use each as an index into kCameraCorners, add 1 to
// get a position in the footprint, and cast it to a corner of the Predator set.
constexpr Datalink::CornerPointEnum kCorners[] = {
    Datalink::CORNER_POINT_1, Datalink::CORNER_POINT_2, Datalink::CORNER_POINT_3,
    Datalink::CORNER_POINT_4};

/// A platform angle from its short item or, when that is absent or out of its range, from its full
/// one.
struct Angle {
    // A full item that is not set leaves the status of the short one. So a short item with the
    // out-of-range code and no full one ends as OUT_OF_RANGE, not NOT_SET, a difference that
    // storeSensorAngles relies on.
    Angle(const Datalink& set, AngleGetter shortItem, AngleGetter fullItem)
        : status((set.*shortItem)(degrees)) {
        if (status == Datalink::VALID) return;
        const auto fullStatus = (set.*fullItem)(degrees);
        if (fullStatus != Datalink::NOT_SET) status = fullStatus;
    }

    std::optional<double> ifValid() const {
        return status == Datalink::VALID ? std::optional(degrees) : std::nullopt;
    }

    // Must stay declared before the status: members are initialised in this order, and the
    // initialiser of the status writes the angle here. The other way round, the 0 would overwrite
    // it.
    double degrees = 0;
    Datalink::StatusEnum status;
};

Angle pitchOf(const Datalink& set) {
    return {set, &Datalink::getPlatformPitchAngle, &Datalink::getPlatformPitchAngleFull};
}

Angle rollOf(const Datalink& set) {
    return {set, &Datalink::getPlatformRollAngle, &Datalink::getPlatformRollAngleFull};
}

// Turns the camera's absolute angles into ones relative to the platform, whose own angles are read
// from the set and must be there before. A camera without azimuth or elevation changes nothing and
// counts as success. A negative roll is moved into 0 to 360, so -10 is stored as 350.
bool storeSensorAngles(Datalink& set, const Camera& camera) {
    double azimuth = 0, elevation = 0, roll = 0;
    if (!camera.getCameraAzimuthAngle(azimuth) || !camera.getCameraElevationAngle(elevation)) {
        return true;
    }
    const auto heading = valueOf(set, &Datalink::getPlatformHeadingAngle);
    const Angle pitch = pitchOf(set), bank = rollOf(set);
    // Such an angle exists but its value is unknown. Taking it for 0, as is done with a missing
    // one, would give wrong sensor angles.
    if (pitch.status == Datalink::OUT_OF_RANGE || bank.status == Datalink::OUT_OF_RANGE) {
        return false;
    }

    // On a level platform that heads north, relative and absolute angles are the same, so the
    // camera's own are used. Its roll is optional: the getter's result is not checked.
    if (heading.value_or(0) == 0 && pitch.degrees == 0 && bank.degrees == 0) {
        camera.getCameraRollAngle(roll);
    } else if (!camera.getCameraRelativeAngles(azimuth, elevation, roll, heading.value_or(0),
                                               pitch.degrees, bank.degrees)) {
        return false;
    }
    // Readers need all angles of the platform, also those that were taken to be 0 here.
    return set.setSensorRelativeAzimuthAngle(azimuth) &&
           set.setSensorRelativeElevationAngle(elevation) &&
           set.setSensorRelativeRollAngle(roll < 0 ? roll + 360 : roll) &&
           (heading || set.setPlatformHeadingAngle(0)) &&
           (pitch.status != Datalink::NOT_SET || set.setPlatformPitchAngle(0)) &&
           (bank.status != Datalink::NOT_SET || set.setPlatformRollAngle(0));
}

struct Location {
    gis::GeoCoordinate point;
    gis::Geodesy::VerticalDatumEnum datum = gis::Geodesy::GEOID;
    bool isValid = false;
};

// The height above the ellipsoid is read only when the one above the sea is missing, and just then
// the datum changes. The point receives its known parts even if isValid ends as false.
Location locationOf(const Datalink& set, AngleGetter latitude, AngleGetter longitude,
                    HeightGetter aboveSea, HeightGetter aboveEllipsoid) {
    Position position{valueOf(set, latitude), valueOf(set, longitude), valueOf(set, aboveSea)};
    Location location;
    if (!position.altitude) {
        position.altitude = valueOf(set, aboveEllipsoid);
        if (position.altitude) location.datum = gis::Geodesy::ELLIPSOID;
    }
    location.isValid = position.fill(location.point) && position.isComplete();
    return location;
}

// The reverse of storeSensorAngles, but a missing heading, pitch or roll of the platform is not
// taken to be 0 here: the camera then stays as it is, which counts as success. Only the sensor's
// own roll may be missing.
bool orientCamera(Camera& camera, const Datalink& set) {
    const auto heading = valueOf(set, &Datalink::getPlatformHeadingAngle);
    const auto pitch = pitchOf(set).ifValid(), bank = rollOf(set).ifValid();
    const auto azimuth = valueOf(set, &Datalink::getSensorRelativeAzimuthAngle);
    const auto elevation = valueOf(set, &Datalink::getSensorRelativeElevationAngle);
    const double roll = valueOf(set, &Datalink::getSensorRelativeRollAngle).value_or(0);
    if (!heading || !pitch || !bank || !azimuth || !elevation) return true;
    return camera.setCameraRotationFromRelativeAngles(*azimuth, *elevation, roll, *heading, *pitch,
                                                      *bank);
}

/// The set has no item for a height above the ground, so that counts as refused.
void giveHeight(Handover<Datalink>& to, const std::optional<double>& height,
                gis::Geodesy::VerticalDatumEnum datum, HeightSetter setAboveEllipsoid,
                HeightSetter setAboveSea) {
    if (height && datum == gis::Geodesy::AGL) return to.note(false);
    // A missing height also gets here and is skipped without counting as refused.
    to.give(height, datum == gis::Geodesy::ELLIPSOID ? setAboveEllipsoid : setAboveSea);
}

Position positionOf(const gis::FourCorners& footprint, unsigned int position) {
    gis::GeoCoordinate point;
    const bool isValid =
        footprint.getLocation(point, static_cast<gis::FourCorners::PositionEnum>(position));
    return isValid ? Position::of(point) : Position();
}

}  // namespace

// Values that the camera lacks leave the set's items alone, so a camera with only a rotation can
// be merged into a filled set, as the conversion from the Predator set does. A refused value makes
// the result false but does not stop the rest.
bool UASDatalinkMetadata::update(const gis::CameraMetadata& camera) {
    Handover to(*this);
    to.give(timestampOf(camera), &Datalink::setUNIXTimestamp);
    to.pass(camera, &Camera::getName, &Datalink::setImageSourceSensor);
    to.pass(camera, &Camera::getFOVHorizontal, &Datalink::setSensorHorizontalFieldOfView);
    to.pass(camera, &Camera::getFOVVertical, &Datalink::setSensorVerticalFieldOfView);

    const Position sensor = Position::of(valueOf(camera, &Camera::getCameraLocation));
    to.give(sensor.latitude, &Datalink::setSensorLatitude);
    to.give(sensor.longitude, &Datalink::setSensorLongitude);
    giveHeight(to, sensor.altitude, camera.getSensorVerticalDatum(),
               &Datalink::setSensorEllipsoidHeight, &Datalink::setSensorTrueAltitude);

    const Position center = Position::of(valueOf(camera, &Camera::getImageCenter));
    to.give(center.latitude, &Datalink::setFrameCenterLatitude);
    to.give(center.longitude, &Datalink::setFrameCenterLongitude);
    giveHeight(to, center.altitude, camera.getFrameCenterVerticalDatum(),
               &Datalink::setFrameCenterHeightAboveEllipsoid, &Datalink::setFrameCenterElevation);

    for (const auto corner : kCorners) {
        const Position point = cornerOf(camera, corner);
        // A corner that the camera does not know at all keeps its old items. The centre has to be
        // stored before this, as replaceCorner checks its offsets against the one in the set.
        if (point.latitude || point.longitude) replaceCorner(*this, corner, point, center);
    }
    to.note(storeSensorAngles(*this, camera));
    return to.allAccepted();
}

bool UASDatalinkMetadata::convert(gis::CameraMetadata& camera) const {
    Handover to(camera);
    if (const auto time = valueOf(*this, &Datalink::getUNIXTimestamp)) camera.setTimestamp(*time);
    if (const auto name = valueOf(*this, &Datalink::getImageSourceSensor)) camera.setName(*name);
    to.pass(*this, &Datalink::getSensorHorizontalFieldOfView, &Camera::setFOVHorizontal);
    to.pass(*this, &Datalink::getSensorVerticalFieldOfView, &Camera::setFOVVertical);

    if (has({SENSOR_LATITUDE, SENSOR_LONGITUDE})) {
        const Location sensor =
            locationOf(*this, &Datalink::getSensorLatitude, &Datalink::getSensorLongitude,
                       &Datalink::getSensorTrueAltitude, &Datalink::getSensorEllipsoidHeight);
        // An incomplete point is handed over too, and shows in the result as false. The datum goes
        // with it, since it tells what the altitude is measured from.
        camera.setCameraLocation(sensor.point);
        camera.setSensorVerticalDatum(sensor.datum);
        to.note(sensor.isValid);
    }
    if (frameCenterSet()) {
        const Location center = locationOf(
            *this, &Datalink::getFrameCenterLatitude, &Datalink::getFrameCenterLongitude,
            &Datalink::getFrameCenterElevation, &Datalink::getFrameCenterHeightAboveEllipsoid);
        camera.setImageCenter(center.point);
        camera.setFrameCenterVerticalDatum(center.datum);
        to.note(center.isValid);
    }

    for (const auto corner : kCorners) {
        Position point = cornerOf(*this, corner);
        // cornerOf finds no heights in the set, so each corner takes that of the image centre,
        // which must be in the camera by now. A corner with a single coordinate is skipped without
        // counting as refused.
        point.altitude = Position::of(valueOf(camera, &Camera::getImageCenter)).altitude;
        if (point.isComplete()) to.note(setCorner(camera, corner, point));
    }
    to.note(orientCamera(camera, *this));
    return to.allAccepted();
}

// The set becomes a camera, from which the footprint is calculated. If either step fails, the set
// stays unchanged, even with writeBack; otherwise writeBack replaces its frame centre and corners
// with the calculated ones.
bool UASDatalinkMetadata::calculateFourCorners(gis::FourCorners& footprint, bool writeBack) {
    Camera camera;
    if (!convert(camera) || !footprint.update(camera)) return false;
    if (!writeBack) return true;

    // Missing values are skipped by the setters' helper, so old items would survive beside new
    // ones: a former height above the ellipsoid, say, next to a new elevation above the sea.
    for (const ItemEnum item : {FRAME_CENTER_LATITUDE, FRAME_CENTER_LONGITUDE,
                                FRAME_CENTER_ELEVATION, FRAME_CENTER_HEIGHT_ABOVE_ELLIPSOID}) {
        clearItem(item);
    }
    const Position center = positionOf(footprint, gis::FourCorners::CENTER);
    Handover to(*this);
    to.give(center.latitude, &Datalink::setFrameCenterLatitude);
    to.give(center.longitude, &Datalink::setFrameCenterLongitude);
    giveHeight(to, center.altitude, camera.getSensorVerticalDatum(),
               &Datalink::setFrameCenterHeightAboveEllipsoid, &Datalink::setFrameCenterElevation);
    for (const auto corner : kCorners) {
        // The footprint numbers the corners one higher than the set, so the first is position 1.
        // Without a complete centre each point is empty, and replaceCorner then only clears, so
        // that no offset outlives the centre it was measured from.
        const Position point = center.isComplete() ? positionOf(footprint, corner + 1) : Position();
        replaceCorner(*this, corner, point, center);
    }
    return true;
}

bool UASDatalinkMetadata::convert(PredatorMetadata& predator) const {
    predator.clear();
    Handover to(predator);
    to.pass(*this, &Datalink::getUNIXTimestamp, &Predator::setUserDefinedTimeStamp);
    to.pass(*this, &Datalink::getMissionID, &Predator::setEpisodeNumber);
    to.pass(*this, &Datalink::getPlatformHeadingAngle, &Predator::setPlatformHeadingAngle);
    // Read through Angle and not with pass, so that a pitch or roll beyond the range of the short
    // item still arrives from the full one.
    to.give(pitchOf(*this).ifValid(), &Predator::setPlatformPitchAngle);
    to.give(rollOf(*this).ifValid(), &Predator::setPlatformRollAngle);
    to.pass(*this, &Datalink::getPlatformDesignation, &Predator::setDeviceDesignation);
    to.pass(*this, &Datalink::getImageSourceSensor, &Predator::setImageSourceDevice);
    to.pass(*this, &Datalink::getImageCoordinateSystem, &Predator::setImageCoordinateSystem);
    to.pass(*this, &Datalink::getSensorLatitude, &Predator::setDeviceLatitude);
    to.pass(*this, &Datalink::getSensorLongitude, &Predator::setDeviceLongitude);
    to.pass(*this, &Datalink::getSensorTrueAltitude, &Predator::setDeviceAltitude);
    to.pass(*this, &Datalink::getSensorHorizontalFieldOfView, &Predator::setHorizontalFieldOfView);
    to.pass(*this, &Datalink::getSensorVerticalFieldOfView, &Predator::setVerticalFieldOfView);
    to.pass(*this, &Datalink::getSlantRange, &Predator::setSlantRange);
    to.pass(*this, &Datalink::getTargetWidth, &Predator::setTargetWidth);
    to.pass(*this, &Datalink::getFrameCenterLatitude, &Predator::setFrameCenterLatitude);
    to.pass(*this, &Datalink::getFrameCenterLongitude, &Predator::setFrameCenterLongitude);
    to.pass(*this, &Datalink::getFrameCenterElevation, &Predator::setFrameCenterElevation);
    // The sensor's direction goes through a camera: orientCamera makes the relative angles
    // absolute, and update writes them in the Predator set's form. The camera holds nothing else,
    // so the items passed above stay.
    Camera orientation;
    to.note(orientCamera(orientation, *this) && predator.update(orientation));

    for (const auto corner : kCorners) {
        const auto point = static_cast<Predator::CornerPointEnum>(corner);
        const Position position = cornerOf(*this, corner);
        if (position.latitude) to.note(predator.setCornerLatitude(*position.latitude, point));
        if (position.longitude) to.note(predator.setCornerLongitude(*position.longitude, point));
    }
    if (const auto start = valueOf(*this, &Datalink::getEventStartTimeUTC)) {
        Timestamp time;
        // From microseconds to whole seconds: 2,500,000 becomes 2.
        time.setPOSIXTime(static_cast<long long>(*start / kMicrosecondsInSecond));
        to.note(predator.setEventStartDateTime(Predator::convert(time)));
    }
    if (SecurityMetadata security; getSecurityLocalMetadataSet(security)) {
        to.note(predator.setSecurityMetadata(security, true));
    }
    return to.allAccepted();
}

}  // namespace quarnel::misb
