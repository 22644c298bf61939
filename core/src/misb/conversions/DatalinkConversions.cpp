// The UAS Datalink set to and from a camera, and to the Predator set.

#include <algorithm>
#include <array>

#include "core/src/misb/conversions/Handover.h"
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
using CornerGetter = Datalink::StatusEnum (Datalink::*)(Datalink::CornerPointEnum, double&) const;
using HeightGetter = bool (Datalink::*)(double&) const;

constexpr Datalink::CornerPointEnum kCorners[] = {
    Datalink::CORNER_POINT_1, Datalink::CORNER_POINT_2, Datalink::CORNER_POINT_3,
    Datalink::CORNER_POINT_4};

/// A platform angle from its short item or, when that is absent, from its full one.
struct Angle {
    Angle(const Datalink& set, AngleGetter shortItem, AngleGetter fullItem)
        : status((set.*shortItem)(degrees)) {
        if (status == Datalink::NOT_SET) status = (set.*fullItem)(degrees);
    }

    std::optional<double> ifValid() const {
        return status == Datalink::VALID ? std::optional(degrees) : std::nullopt;
    }

    double degrees = 0;
    Datalink::StatusEnum status;
};

Angle pitchOf(const Datalink& set) {
    return {set, &Datalink::getPlatformPitchAngle, &Datalink::getPlatformPitchAngleFull};
}

Angle rollOf(const Datalink& set) {
    return {set, &Datalink::getPlatformRollAngle, &Datalink::getPlatformRollAngleFull};
}

std::optional<double> cornerItem(const Datalink& set, CornerGetter getter,
                                 Datalink::CornerPointEnum corner) {
    double degrees = 0;
    return (set.*getter)(corner, degrees) == Datalink::VALID ? std::optional(degrees)
                                                             : std::nullopt;
}

Position cornerFromOffsets(const Datalink& set, Datalink::CornerPointEnum corner) {
    const auto latitude = valueOf(set, &Datalink::getFrameCenterLatitude);
    const auto longitude = valueOf(set, &Datalink::getFrameCenterLongitude);
    const auto north = cornerItem(set, &Datalink::getOffsetCornerLatitude, corner);
    const auto east = cornerItem(set, &Datalink::getOffsetCornerLongitude, corner);
    Position position;
    if (latitude && north) position.latitude = *latitude + *north;
    if (longitude && east) position.longitude = wrapLongitude(*longitude + *east);
    return position;
}

Position fullCorner(const Datalink& set, Datalink::CornerPointEnum corner) {
    return {cornerItem(set, &Datalink::getCornerLatitudeFull, corner),
            cornerItem(set, &Datalink::getCornerLongitudeFull, corner)};
}

/// The corners from their offsets if any of those `isUsable`, else the full corners.
template <class Predicate>
std::array<Position, kCornerCount> cornersOf(const Datalink& set, Predicate isUsable) {
    std::array<Position, kCornerCount> corners;
    for (const auto corner : kCorners) corners[corner] = cornerFromOffsets(set, corner);
    if (std::ranges::any_of(corners, isUsable)) return corners;
    for (const auto corner : kCorners) corners[corner] = fullCorner(set, corner);
    return corners;
}

void storeOffsets(Datalink& set, Datalink::CornerPointEnum corner, const Position& point,
                  const Position& center) {
    if (point.latitude) set.setOffsetCornerLatitude(corner, *point.latitude - *center.latitude);
    if (point.longitude) {
        set.setOffsetCornerLongitude(corner, wrapLongitude(*point.longitude - *center.longitude));
    }
}

bool hasAnyOffset(const Datalink& set) {
    return std::ranges::any_of(kCorners, [&](Datalink::CornerPointEnum corner) {
        double degrees = 0;
        return set.getOffsetCornerLatitude(corner, degrees) != Datalink::NOT_SET ||
               set.getOffsetCornerLongitude(corner, degrees) != Datalink::NOT_SET;
    });
}

void storeCorners(Datalink& set, const Camera& camera, const Position& center) {
    if (center.isComplete()) {
        for (const auto corner : kCorners) {
            storeOffsets(set, corner, cornerOf(camera, corner), center);
        }
    }
    if (hasAnyOffset(set)) return;
    for (const auto corner : kCorners) {
        const Position point = cornerOf(camera, corner);
        if (point.latitude) set.setCornerLatitudeFull(corner, *point.latitude);
        if (point.longitude) set.setCornerLongitudeFull(corner, *point.longitude);
    }
}

bool storeSensorAngles(Datalink& set, const Camera& camera) {
    double azimuth = 0, elevation = 0, roll = 0;
    if (!camera.getCameraAzimuthAngle(azimuth) || !camera.getCameraElevationAngle(elevation)) {
        return true;
    }
    const double heading = valueOf(set, &Datalink::getPlatformHeadingAngle).value_or(0);
    const Angle pitch = pitchOf(set), bank = rollOf(set);
    if (pitch.status == Datalink::OUT_OF_RANGE || bank.status == Datalink::OUT_OF_RANGE) {
        return false;
    }

    const auto store = [&] {
        return set.setSensorRelativeAzimuthAngle(azimuth) &&
               set.setSensorRelativeElevationAngle(elevation) &&
               set.setSensorRelativeRollAngle(roll < 0 ? roll + 360 : roll);
    };
    if (heading == 0 && pitch.degrees == 0 && bank.degrees == 0) {
        camera.getCameraRollAngle(roll);
        return store() && set.setPlatformHeadingAngle(0) && set.setPlatformPitchAngle(0) &&
               set.setPlatformRollAngle(0);
    }
    return camera.getCameraRelativeAngles(azimuth, elevation, roll, heading, pitch.degrees,
                                          bank.degrees) &&
           store();
}

struct Location {
    gis::GeoCoordinate point;
    gis::Geodesy::VerticalDatumEnum datum = gis::Geodesy::GEOID;
    bool isValid = false;
};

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

Position positionOf(const gis::FourCorners& footprint, unsigned int position) {
    gis::GeoCoordinate point;
    const bool isValid =
        footprint.getLocation(point, static_cast<gis::FourCorners::PositionEnum>(position));
    return isValid ? Position::of(point) : Position();
}

}  // namespace

bool UASDatalinkMetadata::update(const gis::CameraMetadata& camera) {
    Handover to(*this);
    to.give(timestampOf(camera), &Datalink::setUNIXTimestamp);
    to.pass(camera, &Camera::getName, &Datalink::setImageSourceSensor);
    to.pass(camera, &Camera::getFOVHorizontal, &Datalink::setSensorHorizontalFieldOfView);
    to.pass(camera, &Camera::getFOVVertical, &Datalink::setSensorVerticalFieldOfView);

    const Position sensor = Position::of(valueOf(camera, &Camera::getCameraLocation));
    to.give(sensor.latitude, &Datalink::setSensorLatitude);
    to.give(sensor.longitude, &Datalink::setSensorLongitude);
    to.give(sensor.altitude, camera.getSensorVerticalDatum() == gis::Geodesy::ELLIPSOID
                                 ? &Datalink::setSensorEllipsoidHeight
                                 : &Datalink::setSensorTrueAltitude);

    const Position center = Position::of(valueOf(camera, &Camera::getImageCenter));
    to.give(center.latitude, &Datalink::setFrameCenterLatitude);
    to.give(center.longitude, &Datalink::setFrameCenterLongitude);
    to.give(center.altitude, camera.getFrameCenterVerticalDatum() == gis::Geodesy::ELLIPSOID
                                 ? &Datalink::setFrameCenterHeightAboveEllipsoid
                                 : &Datalink::setFrameCenterElevation);

    storeCorners(*this, camera, center);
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

    auto corners = cornersOf(*this, &Position::isComplete);
    for (const auto corner : kCorners) {
        corners[corner].altitude = Position::of(valueOf(camera, &Camera::getImageCenter)).altitude;
        if (corners[corner].isComplete()) to.note(setCorner(camera, corner, corners[corner]));
    }
    to.note(orientCamera(camera, *this));
    return to.allAccepted();
}

bool UASDatalinkMetadata::calculateFourCorners(gis::FourCorners& footprint, bool writeBack) {
    Camera camera;
    if (!convert(camera) || !footprint.update(camera)) return false;
    if (!writeBack) return true;

    for (unsigned int tag = FRAME_CENTER_LATITUDE; tag <= OFFSET_CORNER_LONGITUDE_4; ++tag) {
        clearItem(tag);
    }
    const Position center = positionOf(footprint, gis::FourCorners::CENTER);
    Handover to(*this);
    to.give(center.latitude, &Datalink::setFrameCenterLatitude);
    to.give(center.longitude, &Datalink::setFrameCenterLongitude);
    to.give(center.altitude, &Datalink::setFrameCenterElevation);
    if (!center.isComplete()) return true;
    for (const auto corner : kCorners) {
        storeOffsets(*this, corner, positionOf(footprint, corner + 1), center);
    }
    return true;
}

bool UASDatalinkMetadata::convert(PredatorMetadata& predator) const {
    predator.clear();
    Handover to(predator);
    to.pass(*this, &Datalink::getUNIXTimestamp, &Predator::setUserDefinedTimeStamp);
    to.pass(*this, &Datalink::getMissionID, &Predator::setEpisodeNumber);
    to.pass(*this, &Datalink::getPlatformHeadingAngle, &Predator::setPlatformHeadingAngle);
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

    const auto corners =
        cornersOf(*this, [](const Position& p) { return p.latitude || p.longitude; });
    for (const auto corner : kCorners) {
        const auto point = static_cast<Predator::CornerPointEnum>(corner);
        const Position& position = corners[corner];
        if (position.latitude) to.note(predator.setCornerLatitude(*position.latitude, point));
        if (position.longitude) to.note(predator.setCornerLongitude(*position.longitude, point));
    }
    if (const auto start = valueOf(*this, &Datalink::getEventStartTimeUTC)) {
        Timestamp time;
        time.setPOSIXTime(static_cast<long long>(*start / kMicrosecondsInSecond));
        to.note(predator.setEventStartDateTime(Predator::convert(time)));
    }
    if (SecurityMetadata security; getSecurityLocalMetadataSet(security)) {
        to.note(predator.setSecurityMetadata(security, true));
    }
    return to.allAccepted();
}

}  // namespace quarnel::misb
