// The Predator set to and from a camera, and to the UAS Datalink set.

#include <algorithm>

#include "core/src/misb/conversions/DatalinkCorners.h"
#include "quarnel/base/ConversionUtilities.h"
#include "quarnel/base/Point.h"
#include "quarnel/misb/PredatorMetadata.h"
#include "quarnel/misb/SecurityMetadata.h"
#include "quarnel/misb/UASDatalinkMetadata.h"

namespace quarnel::misb {
namespace {

using Camera = gis::CameraMetadata;
using Datalink = UASDatalinkMetadata;
using Predator = PredatorMetadata;
using Vector = Point<double>;
using AngleGetter = Datalink::StatusEnum (Datalink::*)(double&) const;
using AngleSetter = bool (Datalink::*)(double);

constexpr Predator::CornerPointEnum kCorners[] = {
    Predator::CORNER_POINT_1, Predator::CORNER_POINT_2, Predator::CORNER_POINT_3,
    Predator::CORNER_POINT_4};

/// The items of one moment, whatever another thread does to the set meanwhile.
struct Sample : Predator {
    // The copy goes from the given set into this one, as copy writes to its argument.
    explicit Sample(const Predator& set) { set.copy(*this); }
};

/// The axes of a body in north-east-down coordinates. Angles are in degrees.
struct Axes {
    Axes(double heading, double pitch, double roll) {
        const double h = ConversionUtilities::convertDegreesToRadians(heading);
        const double p = ConversionUtilities::convertDegreesToRadians(pitch);
        const double r = ConversionUtilities::convertDegreesToRadians(roll);
        // Level with the horizon and to the right of the heading: east for a heading of 0. The
        // roll turns it about the forward axis towards down, so a positive roll lowers the right
        // side. Each axis below needs the ones before it.
        const Vector level(-std::sin(h), std::cos(h), 0);
        forward = {std::cos(p) * std::cos(h), std::cos(p) * std::sin(h), -std::sin(p)};
        right = level * std::cos(r) + forward.cross(level) * std::sin(r);
        down = forward.cross(right);
    }

    Vector forward, right, down;
};

double angleOf(double y, double x) {
    return ConversionUtilities::convertRadiansToDegrees(std::atan2(y, x));
}

/// From 0 to 360. Some recorders count headings from -180.
double toCompass(double degrees) {
    // The remainder lies from -180 to 180, so -90 becomes 270, and 350 goes through -10 back to
    // 350.
    const double wrapped = std::remainder(degrees, 360.0);
    return wrapped < 0 ? wrapped + 360 : wrapped;
}

Position centerOf(const Predator& set) {
    return {valueOf(set, &Predator::getFrameCenterLatitude),
            valueOf(set, &Predator::getFrameCenterLongitude),
            valueOf(set, &Predator::getFrameCenterElevation)};
}

Position deviceOf(const Predator& set) {
    return {valueOf(set, &Predator::getDeviceLatitude), valueOf(set, &Predator::getDeviceLongitude),
            valueOf(set, &Predator::getDeviceAltitude)};
}

/// Whether the set's frame centre lies in a direction from the device.
bool hasCenterAt(double azimuth, const Predator& set) {
    // The two azimuths that Pointing chooses between are 90 degrees apart, so with this tolerance
    // the frame centre cannot fit both.
    constexpr double kTolerance = 30;
    constexpr double kFurthest = 0.5;  // about 50 km: beyond, it is no view but a placeholder
    const Position device = deviceOf(set), center = centerOf(set);
    if (!device.isComplete() || !center.isComplete()) return false;
    const double north = *center.latitude - *device.latitude;
    // A degree of longitude shrinks with the cosine of the latitude: at 60 degrees north, a
    // difference of 0.2 counts as 0.1. Both legs are then in degrees of latitude.
    const double east = wrapLongitude(*center.longitude - *device.longitude) *
                        std::cos(ConversionUtilities::convertDegreesToRadians(*device.latitude));
    // The remainder compares across north: a bearing of 350 and an azimuth of 10 differ by 20, not
    // by 340.
    return std::hypot(north, east) < kFurthest &&
           std::abs(std::remainder(angleOf(east, north) - azimuth, 360)) < kTolerance;
}

/// Where the camera looks. The angle to north is its azimuth plus 90 degrees, and the obliquity
/// angle 180 degrees less its elevation. But many producers write the azimuth and the elevation as
/// they are, which shows in an obliquity angle below 90 degrees. Others do so with one of the two,
/// which shows in the frame centre, unless that is about straight below.
struct Pointing {
    explicit Pointing(const Predator& set)
        : azimuth(valueOf(set, &Predator::getAngleToNorth)),
          elevation(valueOf(set, &Predator::getObliquityAngle)) {
        constexpr double kSteep = -80;
        const bool isPlain = elevation && *elevation < 90;
        // An obliquity angle of 210 becomes an elevation of -30. The form has to be judged before
        // this, as -30 would itself pass for a plain elevation.
        if (elevation && !isPlain) *elevation = 180 - *elevation;
        if (!azimuth) return;
        double other = *azimuth - 90;
        // After this, the azimuth holds the reading that fits the obliquity angle. With a stored
        // 120 and an obliquity angle of 210 it becomes 30 and the other 120, which wins only if
        // the frame centre lies about there. A missing elevation counts as the standard form, and
        // as 0 in the test for steepness.
        if (!isPlain) std::swap(*azimuth, other);
        if (elevation.value_or(0) > kSteep && hasCenterAt(other, set)) azimuth = other;
    }

    std::optional<double> azimuth, elevation;
};

/// The roll against the horizon of a camera that only pans and tilts on its platform.
std::optional<double> rollOfMount(const Predator& set) {
    const Pointing pointing(set);
    double heading = 0, pitch = 0, bank = 0;
    if (!set.getPlatformHeadingAngle(heading) || !set.getPlatformPitchAngle(pitch) ||
        !set.getPlatformRollAngle(bank) || !pointing.azimuth || !pointing.elevation) {
        return std::nullopt;
    }
    const Axes platform(heading, pitch, bank);
    // The same view without any roll. The result is the turn about the line of sight that makes
    // its right axis perpendicular to the platform's down axis. On a platform with heading 0 and a
    // bank of 10, a level camera gets 10 when it looks ahead and -10 when it looks back.
    const Axes upright(*pointing.azimuth, *pointing.elevation, 0);
    // Such a mount keeps the image's rows parallel to the platform's floor.
    return angleOf(-platform.down.dot(upright.right), platform.down.dot(upright.down));
}

void orientCamera(Camera& camera, const Predator& set) {
    const Pointing pointing(set);
    double roll = 0;
    if (pointing.azimuth) camera.setCameraAzimuthAngle(*pointing.azimuth);
    if (pointing.elevation) camera.setCameraElevationAngle(*pointing.elevation);
    // A roll in the set takes precedence; only without one is it derived from the mount. If
    // neither is known, the camera's roll is left alone.
    if (set.getSensorRollAngle(roll) || set.calculateSensorRollAngle(roll)) {
        camera.setCameraRollAngle(roll);
    }
}

/// The set holds only altitudes above sea level, so others count as refused.
void giveAltitude(Handover<Predator>& to, const std::optional<double>& altitude,
                  gis::Geodesy::VerticalDatumEnum datum, bool (Predator::*setter)(float)) {
    if (altitude && datum != gis::Geodesy::GEOID) return to.note(false);
    to.give(altitude, setter);
}

/// An angle beyond the range of its short item has only a code there that says so.
void storeAngle(Datalink& datalink, const std::optional<double>& degrees, AngleGetter getShort,
                AngleSetter setShort, AngleSetter setFull) {
    if (!degrees) return;
    double stored = 0;
    (datalink.*setShort)(*degrees);
    // Reading the item back shows whether the angle fitted. If not, the short item keeps its code
    // and the full one is added, which is the order in which the Datalink conversions look for
    // them.
    if ((datalink.*getShort)(stored) != Datalink::VALID) (datalink.*setFull)(*degrees);
}

Position cornerOf(const Predator& set, Predator::CornerPointEnum corner) {
    Position position;
    double degrees = 0;
    if (set.getCornerLatitude(degrees, corner)) position.latitude = degrees;
    if (set.getCornerLongitude(degrees, corner)) position.longitude = degrees;
    return position;
}

/// Producers write it in any form of ISO 8601, also with the zone.
std::optional<unsigned long long> eventStartOf(const Predator& set) {
    auto text = valueOf(set, &Predator::getEventStartDateTime);
    if (!text) return std::nullopt;
    // The parser gets the text without a final Z and with a T for each space. Text that it refuses
    // counts as missing.
    if (text->ends_with('Z')) text->pop_back();
    std::ranges::replace(*text, ' ', 'T');
    Timestamp time;
    if (!time.setISO8601String(*text)) return std::nullopt;
    return time.getPOSIXTime() * kMicrosecondsInSecond;
}

/// Gives the camera a location if any part of it is known; false when its latitude is refused.
bool setLocation(Camera& camera, void (Camera::*setter)(const gis::GeoCoordinate&),
                 const Position& position) {
    gis::GeoCoordinate point;
    // Longitude and altitude are filled in before the latitude is tried, so after a refusal the
    // camera still gets a point with those two, whereas setCorner then gives nothing. An empty
    // position counts as accepted and leaves the camera's location alone.
    const bool accepted = position.fill(point);
    if (position.latitude || position.longitude || position.altitude) (camera.*setter)(point);
    return accepted;
}

}  // namespace

bool PredatorMetadata::calculateSensorRollAngle(double& degrees) const {
    // Works on a copy, so that platform angles and pointing belong to one moment. The argument
    // keeps its value when no roll can be derived.
    const auto roll = rollOfMount(Sample(*this));
    degrees = roll.value_or(degrees);
    return roll.has_value();
}

// Writes only what the camera knows and leaves the other items alone. UASDatalinkMetadata::convert
// relies on this when it adds the sensor's angles to a filled set.
bool PredatorMetadata::update(const gis::CameraMetadata& camera) {
    Handover to(*this);
    to.give(timestampOf(camera), &Predator::setUserDefinedTimeStamp);
    to.pass(camera, &Camera::getName, &Predator::setImageSourceDevice);
    to.pass(camera, &Camera::getFOVHorizontal, &Predator::setHorizontalFieldOfView);
    to.pass(camera, &Camera::getFOVVertical, &Predator::setVerticalFieldOfView);

    const Position device = Position::of(valueOf(camera, &Camera::getCameraLocation));
    to.give(device.latitude, &Predator::setDeviceLatitude);
    to.give(device.longitude, &Predator::setDeviceLongitude);
    giveAltitude(to, device.altitude, camera.getSensorVerticalDatum(),
                 &Predator::setDeviceAltitude);
    const Position center = Position::of(valueOf(camera, &Camera::getImageCenter));
    to.give(center.latitude, &Predator::setFrameCenterLatitude);
    to.give(center.longitude, &Predator::setFrameCenterLongitude);
    giveAltitude(to, center.altitude, camera.getFrameCenterVerticalDatum(),
                 &Predator::setFrameCenterElevation);
    for (const auto corner : kCorners) {
        const Position point = cornerOf(camera, corner);
        if (point.latitude) to.note(setCornerLatitude(*point.latitude, corner));
        if (point.longitude) to.note(setCornerLongitude(*point.longitude, corner));
    }

    if (const auto azimuth = valueOf(camera, &Camera::getCameraAzimuthAngle)) {
        // An azimuth of 300 becomes 390, which wraps to 30.
        to.note(setAngleToNorth(static_cast<float>(std::fmod(*azimuth + 90, 360))));
    }
    if (const auto elevation = valueOf(camera, &Camera::getCameraElevationAngle)) {
        // An elevation of -30 becomes 210. Elevations up to 90 give at least 90 here, so Pointing
        // does not mistake them for plain ones when it reads them back.
        setObliquityAngle(static_cast<float>(180 - *elevation));
    }
    to.pass(camera, &Camera::getCameraRollAngle, &Predator::setSensorRollAngle);
    return to.allAccepted();
}

bool PredatorMetadata::convert(gis::CameraMetadata& camera) const {
    // Bound to a const reference, the temporary copy lives until the method ends. The values below
    // have to be read from it and not from this object, or they could stem from different moments.
    const Predator& set = Sample(*this);
    Handover to(camera);
    auto time = valueOf(set, &Predator::getUserDefinedTimeStamp);
    if (!time) time = eventStartOf(set);
    if (time) camera.setTimestamp(*time);
    if (const auto name = valueOf(set, &Predator::getImageSourceDevice)) camera.setName(*name);
    to.pass(set, &Predator::getHorizontalFieldOfView, &Camera::setFOVHorizontal);
    to.pass(set, &Predator::getVerticalFieldOfView, &Camera::setFOVVertical);

    const Position center = centerOf(set);
    to.note(setLocation(camera, &Camera::setCameraLocation, deviceOf(set)));
    to.note(setLocation(camera, &Camera::setImageCenter, center));
    for (const auto corner : kCorners) {
        Position point = cornerOf(set, corner);
        // The corner items hold no height, so the elevation of the frame centre stands in.
        point.altitude = center.altitude;
        if (point.isComplete()) to.note(setCorner(camera, corner, point));
    }

    orientCamera(camera, set);
    return to.allAccepted();
}

bool PredatorMetadata::convert(UASDatalinkMetadata& datalink) const {
    const Predator& set = Sample(*this);
    datalink.clear();
    Handover to(datalink);
    to.pass(set, &Predator::getUserDefinedTimeStamp, &Datalink::setUNIXTimestamp);
    to.pass(set, &Predator::getEpisodeNumber, &Datalink::setMissionID);
    if (const auto heading = valueOf(set, &Predator::getPlatformHeadingAngle)) {
        to.note(datalink.setPlatformHeadingAngle(toCompass(*heading)));
    }
    storeAngle(datalink, valueOf(set, &Predator::getPlatformPitchAngle),
               &Datalink::getPlatformPitchAngle, &Datalink::setPlatformPitchAngle,
               &Datalink::setPlatformPitchAngleFull);
    storeAngle(datalink, valueOf(set, &Predator::getPlatformRollAngle),
               &Datalink::getPlatformRollAngle, &Datalink::setPlatformRollAngle,
               &Datalink::setPlatformRollAngleFull);
    to.pass(set, &Predator::getDeviceDesignation, &Datalink::setPlatformDesignation);
    to.pass(set, &Predator::getImageSourceDevice, &Datalink::setImageSourceSensor);
    to.pass(set, &Predator::getImageCoordinateSystem, &Datalink::setImageCoordinateSystem);
    to.pass(set, &Predator::getDeviceLatitude, &Datalink::setSensorLatitude);
    to.pass(set, &Predator::getDeviceLongitude, &Datalink::setSensorLongitude);
    to.pass(set, &Predator::getDeviceAltitude, &Datalink::setSensorTrueAltitude);
    to.pass(set, &Predator::getHorizontalFieldOfView, &Datalink::setSensorHorizontalFieldOfView);
    to.pass(set, &Predator::getVerticalFieldOfView, &Datalink::setSensorVerticalFieldOfView);
    to.pass(set, &Predator::getSlantRange, &Datalink::setSlantRange);
    to.pass(set, &Predator::getTargetWidth, &Datalink::setTargetWidth);
    to.give(eventStartOf(set), &Datalink::setEventStartTimeUTC);

    Camera orientation;
    orientCamera(orientation, set);
    // Must follow the platform's angles: update reads them back from the Datalink set to make the
    // camera's angles relative to them, and takes missing ones to be 0. This camera holds only
    // angles, so the items passed above stay.
    to.note(datalink.update(orientation));
    const Position center = centerOf(set);
    to.give(center.latitude, &Datalink::setFrameCenterLatitude);
    to.give(center.longitude, &Datalink::setFrameCenterLongitude);
    to.give(center.altitude, &Datalink::setFrameCenterElevation);
    for (const auto corner : kCorners) {
        // The centre has to be stored by now, since replaceCorner adds each offset to the set's
        // own centre to see whether it can be read back. A corner without any coordinates leaves
        // no items.
        replaceCorner(datalink, static_cast<Datalink::CornerPointEnum>(corner),
                      cornerOf(set, corner), center);
    }
    if (SecurityMetadata security; set.getSecurityMetadata(security)) {
        to.note(datalink.setSecurityLocalMetadataSet(security));
    }
    return to.allAccepted();
}

}  // namespace quarnel::misb
