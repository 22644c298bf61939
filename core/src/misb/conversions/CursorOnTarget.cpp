// The Cursor-on-Target events of the UAS Datalink and Predator sets.

#include "core/src/misb/conversions/Handover.h"
#include "quarnel/codecs/cot/Event.h"
#include "quarnel/codecs/cot/FlowTags.h"
#include "quarnel/codecs/cot/Link.h"
#include "quarnel/codecs/cot/Sensor.h"
#include "quarnel/gis/EGM.h"
#include "quarnel/misb/PredatorMetadata.h"
#include "quarnel/misb/UASDatalinkMetadata.h"

namespace quarnel::misb {
namespace {

namespace cot = codecs::cot;
using Datalink = UASDatalinkMetadata;
using Predator = PredatorMetadata;

// Stands for both errors until a set supplies them. Platform events are always sent with it.
constexpr double kUnknownError = 9999999;

/// What either set knows of one moment.
struct Report {
    // Points to a string literal, so the report doesn't own it.
    const char* flowTag;
    std::optional<unsigned long long> microseconds;
    std::optional<std::string> designation;
    std::optional<std::string> mission;
    std::optional<std::string> sensorName;
    Position platform;  ///< The altitudes of both are above the ellipsoid.
    Position target;
    std::optional<double> azimuth;
    std::optional<double> horizontalFieldOfView;
    std::optional<double> verticalFieldOfView;
    std::optional<double> slantRange;
    double circularError = kUnknownError;  ///< Both of the target.
    double linearError = kUnknownError;

    // Identifies the platform in its own event and in the link of a target event, so both must get
    // it from here. Designation A and mission B give A_B; a missing part leaves its side of the
    // underscore empty.
    std::string platformUid() const {
        return designation.value_or("") + "_" + mission.value_or("");
    }
};

// Splits the time into whole seconds and a rest: 2500000 microseconds with one second added give 3
// seconds and 500000000 nanoseconds.
Timestamp toTimestamp(unsigned long long microseconds, unsigned int secondsLater) {
    Timestamp time;
    time.setPOSIXTime(static_cast<long long>(microseconds / kMicrosecondsInSecond + secondsLater));
    time.setNanosecond(static_cast<unsigned int>(microseconds % kMicrosecondsInSecond * 1000));
    return time;
}

/// Clockwise from north, if the set tells how the camera is turned.
std::optional<double> azimuthOf(const Predator& set) {
    gis::CameraMetadata camera;
    set.convert(camera);
    const auto azimuth = valueOf(camera, &gis::CameraMetadata::getCameraAzimuthAngle);
    // Brings a full turn or more back below 360, so 370 becomes 10.
    return azimuth ? std::optional(std::fmod(*azimuth, 360)) : std::nullopt;
}

/// Puts an altitude that is above sea level above the ellipsoid, unless the set tells that height.
Position aboveEllipsoid(Position point, const std::optional<double>& height, gis::EGM* geoid) {
    double separation = 0;
    // A height the set states itself wins over the geoid and also fills in an altitude that is
    // missing. Without such a height the altitude is raised by the geoid's separation: 100 with a
    // separation of -30 becomes 70. If there is no geoid, or its lookup fails, the altitude stays
    // as it is. Latitude and longitude are read only after isComplete() has confirmed them.
    if (height) {
        point.altitude = height;
    } else if (geoid && point.altitude && point.isComplete() &&
               geoid->getHeight(separation, *point.latitude, *point.longitude, true)) {
        *point.altitude += separation;
    }
    return point;
}

bool startEvent(cot::Event& event, const Report& report, const std::string& type,
                const std::string& uid, const Position& point, double circularError = kUnknownError,
                double linearError = kUnknownError) {
    // An event can't be built without a moment and a position, and both are dereferenced below.
    if (!report.microseconds || !point.isComplete()) return false;
    const Timestamp time = toTimestamp(*report.microseconds, 0);
    // The event goes stale one second after its own time.
    const Timestamp stale = toTimestamp(*report.microseconds, 1);
    cot::FlowTags flowTags;
    flowTags.addAttribute(report.flowTag, Timestamp());
    // The same time serves as the event's time and its start. A missing altitude is sent as 0,
    // which only target events can reach, since encodePlatform() insists on one.
    return event.set(type, uid, time, time, stale, "m-p", *point.latitude, *point.longitude,
                     point.altitude.value_or(0), circularError, linearError) &&
           event.add(flowTags);
}

// Builds the event of the platform with its sensor as a detail. Altitude, position and time are
// required; the sensor's values are optional, and a lack of them doesn't fail the event.
bool encodePlatform(cot::Event& event, const Report& report, const std::string& type) {
    cot::Sensor sensor;
    Handover toSensor(sensor);
    toSensor.give(report.azimuth, &cot::Sensor::setAzimuth);
    toSensor.give(report.horizontalFieldOfView, &cot::Sensor::setHorizontalFieldOfView);
    toSensor.give(report.verticalFieldOfView, &cot::Sensor::setVerticalFieldOfView);
    toSensor.give(report.sensorName, &cot::Sensor::setModel);
    toSensor.give(report.slantRange, &cot::Sensor::setRange);
    return report.platform.altitude &&
           startEvent(event, report, type, report.platformUid(), report.platform) &&
           event.add(sensor);
}

// Builds the event of the point the sensor looks at. The caller's platform type doesn't become the
// type of this event, which is fixed, but goes into the link, so that the link names the platform
// by the type and UID that encodePlatform() uses.
bool encodeTarget(cot::Event& event, const Report& report, const std::string& platformType) {
    cot::Link link;
    link.setRelation("p-p");
    link.setType(platformType);
    link.setUID(report.platformUid());
    // Adds the sensor to the platform's UID, for example A_B_EO, so that the target and its
    // platform don't share one.
    const std::string uid = report.platformUid() + "_" + report.sensorName.value_or("");
    return startEvent(event, report, "b-m-p-s-p-i", uid, report.target, report.circularError,
                      report.linearError) &&
           event.add(link);
}

Report reportOf(const Datalink& set, gis::EGM* geoid) {
    // Turns a getter into an optional, so an item that is absent stays empty in the report.
    const auto item = [&](auto getter) { return valueOf(set, getter); };
    const auto heading = item(&Datalink::getPlatformHeadingAngle);
    const auto pan = item(&Datalink::getSensorRelativeAzimuthAngle);
    Report report{
        .flowTag = "EG0601.1CoT",
        .microseconds = item(&Datalink::getUNIXTimestamp),
        .designation = item(&Datalink::getPlatformDesignation),
        .mission = item(&Datalink::getMissionID),
        .sensorName = item(&Datalink::getImageSourceSensor),
        .platform =
            aboveEllipsoid({item(&Datalink::getSensorLatitude), item(&Datalink::getSensorLongitude),
                            item(&Datalink::getSensorTrueAltitude)},
                           item(&Datalink::getSensorEllipsoidHeight), geoid),
        .target = aboveEllipsoid({item(&Datalink::getTargetLocationLatitude),
                                  item(&Datalink::getTargetLocationLongitude),
                                  item(&Datalink::getTargetLocationElevation)},
                                 std::nullopt, geoid),
        .azimuth = heading && pan ? std::optional(std::fmod(*heading + *pan, 360)) : std::nullopt,
        .horizontalFieldOfView = item(&Datalink::getSensorHorizontalFieldOfView),
        .verticalFieldOfView = item(&Datalink::getSensorVerticalFieldOfView),
        .slantRange = item(&Datalink::getSlantRange),
    };
    // The error estimates belong to the target location, so they are read only if that is what the
    // report holds. The linear error also needs an altitude to refer to. Otherwise the frame
    // center takes the place of the target and both errors stay unknown.
    if (report.target.isComplete()) {
        set.getTargetErrorEstimateCE90(report.circularError);
        if (report.target.altitude) set.getTargetErrorEstimateLE90(report.linearError);
    } else {
        report.target = aboveEllipsoid(
            {item(&Datalink::getFrameCenterLatitude), item(&Datalink::getFrameCenterLongitude),
             item(&Datalink::getFrameCenterElevation)},
            item(&Datalink::getFrameCenterHeightAboveEllipsoid), geoid);
    }
    return report;
}

Report reportOf(const Predator& set, gis::EGM* geoid) {
    const auto item = [&](auto getter) { return valueOf(set, getter); };
    // Only the obliquity angle tells what the angle to north means.
    const bool isAzimuthKnown = item(&Predator::getObliquityAngle).has_value();
    // This set offers no ellipsoid heights here, so altitudes can only be corrected by the geoid.
    // The errors are left at their defaults. With an obliquity angle the azimuth comes from the
    // camera conversion; without one the angle to north is used directly.
    return {
        .flowTag = "EG0104.5CoT",
        .microseconds = item(&Predator::getUserDefinedTimeStamp),
        .designation = item(&Predator::getDeviceDesignation),
        .mission = item(&Predator::getEpisodeNumber),
        .sensorName = item(&Predator::getImageSourceDevice),
        .platform =
            aboveEllipsoid({item(&Predator::getDeviceLatitude), item(&Predator::getDeviceLongitude),
                            item(&Predator::getDeviceAltitude)},
                           std::nullopt, geoid),
        .target = aboveEllipsoid(
            {item(&Predator::getFrameCenterLatitude), item(&Predator::getFrameCenterLongitude),
             item(&Predator::getFrameCenterElevation)},
            std::nullopt, geoid),
        .azimuth = isAzimuthKnown ? azimuthOf(set) : item(&Predator::getAngleToNorth),
        .horizontalFieldOfView = item(&Predator::getHorizontalFieldOfView),
        .verticalFieldOfView = item(&Predator::getVerticalFieldOfView),
        .slantRange = item(&Predator::getSlantRange),
    };
}

// Shared by both sets; the overload of reportOf() is picked by the set's type. A type other than
// the two handled here gives false and leaves the event untouched.
template <class Set>
bool encodeEvent(const Set& set, cot::Event& event, typename Set::CoTMessageTypeEnum type,
                 const std::string& platformType, gis::EGM* geoid) {
    if (type == Set::PLATFORM) return encodePlatform(event, reportOf(set, geoid), platformType);
    return type == Set::SENSOR_POINT_OF_INTEREST &&
           encodeTarget(event, reportOf(set, geoid), platformType);
}

}  // namespace

// The geoid may be null: altitudes for which the set has no ellipsoid height are then passed on
// unchanged.
bool UASDatalinkMetadata::encode(cot::Event& event, CoTMessageTypeEnum type,
                                 const std::string& platformType, gis::EGM* geoid) const {
    return encodeEvent(*this, event, type, platformType, geoid);
}

bool PredatorMetadata::encode(cot::Event& event, CoTMessageTypeEnum type,
                              const std::string& platformType, gis::EGM* geoid) const {
    PredatorMetadata sample;  // of one moment, whatever another thread does meanwhile
    copy(sample);
    // Must read the copy, not this set: the report is gathered by many separate getter calls,
    // between which the set could change.
    return encodeEvent(sample, event, type, platformType, geoid);
}

}  // namespace quarnel::misb
