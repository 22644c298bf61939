// What the Predator set takes from text: date-times, and the exploitation support data.

#include <charconv>
#include <functional>

#include "quarnel/misb/PredatorESD.h"
#include "quarnel/misb/PredatorMetadata.h"

namespace quarnel::misb {
namespace {

constexpr double kMetresInFoot = 0.304801;  // the US survey foot
constexpr double kMetresInNauticalMile = 1852;

/// YYYYMMDDhhmmss from either form; empty for a text of another length.
std::string withoutSeparator(std::string dateTime) {
    // Index 8 is the place between date and time, so 20240131T120000 becomes 20240131120000. Which
    // character stood there does not matter.
    if (dateTime.size() == 15) dateTime.erase(8, 1);
    return dateTime.size() == 14 ? dateTime : std::string();
}

// Any system other than the two WGS84 ones gives the text None.
std::string nameOf(PredatorESD::CoordinateSystemEnum system) {
    if (system == PredatorESD::GEODETIC_WGS84) return "Geodetic WGS84";
    return system == PredatorESD::GEOCENTRIC_WGS84 ? "Geocentric WGS84" : "None";
}

}  // namespace

std::string PredatorMetadata::convert(const Timestamp& time) {
    return time.getISO8601String(false);
}

// A text of the wrong length gives a timestamp with every part zero; 20240131T120000 gives 2024,
// 1, 31, 12, 0, 0 and 0.
Timestamp PredatorMetadata::convert(const std::string& dateTime) {
    const std::string digits = withoutSeparator(dateTime);
    const auto field = [&](std::size_t start, std::size_t length) {
        unsigned int number = 0;
        // from_chars throws nothing and leaves number at 0 when the part does not start with a
        // digit. The last part ends at index 14, the string's terminator, which may be addressed.
        if (!digits.empty()) std::from_chars(&digits[start], &digits[start + length], number);
        return number;
    };
    return {field(0, 4), field(4, 2), field(6, 2), field(8, 2), field(10, 2), field(12, 2), 0};
}

std::string PredatorMetadata::formatDateTime(const std::string& dateTime) {
    std::string text = withoutSeparator(dateTime);
    if (text.empty()) return text;
    // Inserting from right to left keeps the positions further left valid: 20240131120000 becomes
    // 2024-01-31 12:00:00.
    return text.insert(12, ":").insert(10, ":").insert(8, " ").insert(6, "-").insert(4, "-");
}

// Merges instead of replacing: a field whose getter reports no value keeps what it had. The result
// is true however many fields were taken.
bool PredatorMetadata::update(const PredatorESD& esd) {
    const Lock lock(_mutex);
    // T comes from the getter's own parameter type. The conversion defaults to identity, for
    // values that already have the right unit and type.
    const auto take = [&]<class T, class Conversion = std::identity>(
        FieldEnum field, bool(PredatorESD::*getter)(T&) const, Conversion conversion = {}) {
        if (T value{}; (esd.*getter)(value)) _values.set(field, conversion(value));
    };
    const auto fromFeet = [](double feet) { return feet * kMetresInFoot; };
    const auto fromMiles = [](double miles) { return miles * kMetresInNauticalMile; };
    // Turns the angle by 90 degrees and keeps it below a full circle: 10 becomes 100, while 300
    // would reach 390 and so becomes 30.
    const auto fromAzimuth = [](double angle) {
        return angle + 90 >= 360 ? angle - 270 : angle + 90;
    };
    // An elevation of 30 degrees gives an obliquity of 150.
    const auto fromElevation = [](double angle) { return 180 - angle; };
    // convert is overloaded, so its bare name could not be deduced as the Conversion type; the
    // lambda picks the Timestamp version.
    const auto fromTime = [](const Timestamp& time) { return convert(time); };
    const auto fromNumber = [](unsigned int number) { return std::to_string(number); };

    take(FRAME_CENTER_LATITUDE, &PredatorESD::getTargetLatitude);
    take(FRAME_CENTER_LONGITUDE, &PredatorESD::getTargetLongitude);
    take(TARGET_WIDTH, &PredatorESD::getTargetWidth, fromFeet);
    take(SLANT_RANGE, &PredatorESD::getSlantRange, fromMiles);
    take(PLATFORM_HEADING_ANGLE, &PredatorESD::getPlatformHeading);
    take(PLATFORM_PITCH_ANGLE, &PredatorESD::getPlatformPitch);
    take(PLATFORM_ROLL_ANGLE, &PredatorESD::getPlatformRoll);
    take(ANGLE_TO_NORTH, &PredatorESD::getSensorAzimuth, fromAzimuth);
    take(OBLIQUITY_ANGLE, &PredatorESD::getSensorElevation, fromElevation);
    take(HORIZONTAL_FIELD_OF_VIEW, &PredatorESD::getHorizontalFieldOfView);
    take(VERTICAL_FIELD_OF_VIEW, &PredatorESD::getVerticalFieldOfView);
    take(DEVICE_ALTITUDE, &PredatorESD::getSensorAltitude, fromFeet);
    take(DEVICE_LATITUDE, &PredatorESD::getSensorLatitude);
    take(DEVICE_LONGITUDE, &PredatorESD::getSensorLongitude);
    take(IMAGE_SOURCE_DEVICE, &PredatorESD::getSensorName);
    take(IMAGE_COORDINATE_SYSTEM, &PredatorESD::getImageCoordinateSystem, nameOf);
    take(START_DATE_TIME, &PredatorESD::getCollectionTimestamp, fromTime);
    take(EVENT_START_DATE_TIME, &PredatorESD::getMissionStartTimestamp, fromTime);
    take(EPISODE_NUMBER, &PredatorESD::getMissionNumber);
    take(DEVICE_DESIGNATION, &PredatorESD::getProjectIDCode, fromNumber);

    // The two numberings are one step apart: corner 1 is SAR point 4, and corners 2 to 4 are SAR
    // points 1 to 3.
    constexpr PredatorESD::SARPointEnum kPointOfCorner[] = {
        PredatorESD::SAR_POINT_4, PredatorESD::SAR_POINT_1, PredatorESD::SAR_POINT_2,
        PredatorESD::SAR_POINT_3};
    for (unsigned int corner = 0; corner < std::size(kPointOfCorner); ++corner) {
        double degrees = 0;
        if (esd.getSARLatitude(kPointOfCorner[corner], degrees)) {
            // Adding the index relies on the four latitude fields having consecutive values, as
            // the longitude fields must too. Either coordinate is stored even if the other is
            // absent.
            _values.set(CORNER_LATITUDE_POINT_1 + corner, degrees);
        }
        if (esd.getSARLongitude(kPointOfCorner[corner], degrees)) {
            _values.set(CORNER_LONGITUDE_POINT_1 + corner, degrees);
        }
    }
    return true;
}

}  // namespace quarnel::misb
