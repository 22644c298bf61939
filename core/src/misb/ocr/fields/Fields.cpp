/*
 * Turns a text into a typed value and puts it in the metadata field of a given name. `setItem`
 * picks the table for its type of metadata, `setIn` looks up the name there, and the entry's
 * function pointer leads to a `store` compiled for one setter and one reader, or to `storeText`,
 * which passes the text on as it is. When a reader refuses a text, the setter is not called and
 * the field keeps its value.
 */
#include "core/src/misb/ocr/fields/Fields.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string_view>
#include <vector>

#include "libs/text/Number.h"
#include "quarnel/base/StringUtilities.h"
#include "quarnel/base/Timestamp.h"
#include "quarnel/misb/PredatorMetadata.h"
#include "quarnel/misb/UASDatalinkMetadata.h"

namespace quarnel::misb::fields {
namespace {

template <class Number>
bool readNumber(Number& value, std::string_view text) {
    const auto number = parseNumber<Number>(text);
    // Infinity and NaN are refused too, so the range checks in `readAngle` need not deal with
    // them.
    if (!number || !std::isfinite(*number)) return false;
    value = *number;
    return true;
}

/// `hemispheres` are the letters of the positive and of the negative one.
bool readAngle(double& value, const std::string& text, std::string_view hemispheres) {
    if (text.find(':') == std::string::npos) return getDouble(value, text);
    const auto pieces = StringUtilities::split(text, ":");
    const std::vector<std::string> parts(pieces.begin(), pieces.end());
    std::array<double, 3> numbers;  // degrees, minutes, seconds
    if (parts.size() < numbers.size()) return false;
    for (std::size_t i = 0; i < numbers.size(); ++i) {
        if (!getDouble(numbers[i], parts[i])) return false;
    }
    // A source that rounds may show 60 seconds, but 75 minutes are a misread digit.
    const auto [degrees, minutes, seconds] = numbers;
    if (minutes < 0 || minutes >= 60 || seconds < 0 || seconds > 60) return false;
    bool negative = std::signbit(degrees);  // also for "-0"
    if (parts.size() > numbers.size()) {
        const auto letter = StringUtilities::toLowercase(StringUtilities::trim(parts[3]));
        if (letter != hemispheres.substr(0, 1) && letter != hemispheres.substr(1)) return false;
        // The second letter flips the sign: "122:30:00:W" gives -122.5.
        if (letter == hemispheres.substr(1)) negative = !negative;
    }
    // "48:30:36:N" gives 48 + 0.5 + 0.01 = 48.51. The sign is put back last because minutes and
    // seconds add to the size of a negative angle: "-48:30:36" is -48.51, not -47.49. A fraction
    // of the degrees is dropped, as the minutes stand for it.
    const double size = std::trunc(std::abs(degrees)) + minutes / 60 + seconds / 3600;
    value = negative ? -size : size;
    return true;
}

/// Refuses times that there are not, such as 24:10 or 30 February: a `Timestamp` would make others
/// of them.
bool getTime(Timestamp& time, const std::string& text) {
    if (!time.setISO8601String(text)) return false;
    Timestamp real;
    // The way through whole seconds and back gives the date as the calendar has it. 30 February
    // 2024 returns as 1 March, and "20240230T100000" does not start with "20240301T100000". Only
    // the start must match, so a fraction of a second may follow.
    real.setPOSIXTime(time.getPOSIXTime());
    std::string shown = text;
    std::erase_if(shown, [](char letter) { return letter == '-' || letter == ':'; });
    // The comparison needs a T after the eight digits of the date: "20240115103000" becomes
    // "20240115T103000".
    if (shown.find('T') == std::string::npos) shown.insert(8, "T");
    return shown.starts_with(real.getISO8601String(false));
}

// The field takes the text itself, not a date made from it. `value` is set even on failure, when
// `store` drops it.
bool getDateTime(std::string& value, const std::string& text) {
    value = text;
    Timestamp time;
    return getTime(time, text);
}

bool getMicroseconds(unsigned long long& value, const std::string& text) {
    Timestamp time;
    if (!getTime(time, text)) return false;
    // 1700000000 seconds and 250000000 nanoseconds make 1700000000250000. What is less than a
    // microsecond is cut off.
    value = time.getPOSIXTime() * 1'000'000ull + time.getNanosecond() / 1000;
    return true;
}

// Needs no definition, as it is used only inside `decltype`, to get the value type from a reader's
// signature: double for `getDouble`, unsigned long long for `getMicroseconds`.
template <class Value>
Value valueOf(bool (*read)(Value&, const std::string&));

// `Metadata` is deduced from the pointer type in the table entry. An uncertain text does not even
// reach the reader.
template <auto set, auto read, class Metadata>
void store(Metadata& metadata, const std::string& text, bool isCertain) {
    decltype(valueOf(read)) value{};
    if (isCertain && read(value, text)) (metadata.*set)(value);
}

/// A text itself shows which of its characters are in doubt.
template <auto set, class Metadata>
void storeText(Metadata& metadata, const std::string& text, bool) {
    (metadata.*set)(text);
}

template <class Metadata>
struct Field {
    std::string_view name;
    void (*store)(Metadata& metadata, const std::string& text, bool isCertain);
};

using Datalink = UASDatalinkMetadata;
// Names must be in lower case here, since `OCRThreadTask` lowers the template's names before they
// are searched for.
constexpr Field<Datalink> kDatalinkFields[] = {
    {"unix timestamp", store<&Datalink::setUNIXTimestamp, getMicroseconds>},
    {"mission id", storeText<&Datalink::setMissionID>},
    {"platform tail number", storeText<&Datalink::setPlatformTailNumber>},
    {"platform heading angle", store<&Datalink::setPlatformHeadingAngle, getDouble>},
    {"platform pitch angle", store<&Datalink::setPlatformPitchAngle, getDouble>},
    {"platform roll angle", store<&Datalink::setPlatformRollAngle, getDouble>},
    {"platform true airspeed", store<&Datalink::setPlatformTrueAirspeed, getDouble>},
    {"platform indicated airspeed", store<&Datalink::setPlatformIndicatedAirspeed, getDouble>},
    {"platform designation", storeText<&Datalink::setPlatformDesignation>},
    {"image source sensor", storeText<&Datalink::setImageSourceSensor>},
    {"image coordinate system", storeText<&Datalink::setImageCoordinateSystem>},
    {"sensor latitude", store<&Datalink::setSensorLatitude, getLatitude>},
    {"sensor longitude", store<&Datalink::setSensorLongitude, getLongitude>},
    {"sensor true altitude", store<&Datalink::setSensorTrueAltitude, getDouble>},
    {"sensor horizontal field of view",
     store<&Datalink::setSensorHorizontalFieldOfView, getDouble>},
    {"sensor vertical field of view", store<&Datalink::setSensorVerticalFieldOfView, getDouble>},
    {"sensor relative azimuth angle", store<&Datalink::setSensorRelativeAzimuthAngle, getDouble>},
    {"sensor relative elevation angle",
     store<&Datalink::setSensorRelativeElevationAngle, getDouble>},
    {"sensor relative roll angle", store<&Datalink::setSensorRelativeRollAngle, getDouble>},
    {"slant range", store<&Datalink::setSlantRange, getDouble>},
    {"target width", store<&Datalink::setTargetWidth, getDouble>},
    {"frame center latitude", store<&Datalink::setFrameCenterLatitude, getLatitude>},
    {"frame center longitude", store<&Datalink::setFrameCenterLongitude, getLongitude>},
    {"frame center elevation", store<&Datalink::setFrameCenterElevation, getDouble>},
};

using Predator = PredatorMetadata;
// Plain numbers are floats here, and angles of position doubles. The episode number is a text, so
// "1?7" is stored, where a target width of "1?7" is dropped as uncertain.
constexpr Field<Predator> kPredatorFields[] = {
    {"frame center latitude", store<&Predator::setFrameCenterLatitude, getLatitude>},
    {"frame center longitude", store<&Predator::setFrameCenterLongitude, getLongitude>},
    {"frame center elevation", store<&Predator::setFrameCenterElevation, getFloat>},
    {"image coordinate system", storeText<&Predator::setImageCoordinateSystem>},
    {"target width", store<&Predator::setTargetWidth, getFloat>},
    {"start date time", store<&Predator::setStartDateTime, getDateTime>},
    {"event start date time", store<&Predator::setEventStartDateTime, getDateTime>},
    {"user defined time stamp", store<&Predator::setUserDefinedTimeStamp, getMicroseconds>},
    {"slant range", store<&Predator::setSlantRange, getFloat>},
    {"sensor roll angle", store<&Predator::setSensorRollAngle, getFloat>},
    {"angle to north", store<&Predator::setAngleToNorth, getFloat>},
    {"obliquity angle", store<&Predator::setObliquityAngle, getFloat>},
    {"platform roll angle", store<&Predator::setPlatformRollAngle, getFloat>},
    {"platform pitch angle", store<&Predator::setPlatformPitchAngle, getFloat>},
    {"platform heading angle", store<&Predator::setPlatformHeadingAngle, getFloat>},
    {"horizontal field of view", store<&Predator::setHorizontalFieldOfView, getFloat>},
    {"vertical field of view", store<&Predator::setVerticalFieldOfView, getFloat>},
    {"device altitude", store<&Predator::setDeviceAltitude, getFloat>},
    {"device latitude", store<&Predator::setDeviceLatitude, getLatitude>},
    {"device longitude", store<&Predator::setDeviceLongitude, getLongitude>},
    {"image source device", storeText<&Predator::setImageSourceDevice>},
    {"episode number", storeText<&Predator::setEpisodeNumber>},
    {"device designation", storeText<&Predator::setDeviceDesignation>},
};

template <class Metadata, std::size_t count>
bool setIn(const Field<Metadata> (&fields)[count], Metadata& metadata, const std::string& name,
           const std::string& text, bool isCertain) {
    // Takes the first exact match, so a second entry of the same name would never be reached.
    const auto* const field = std::ranges::find(fields, name, &Field<Metadata>::name);
    if (field == std::end(fields)) return false;
    field->store(metadata, text, isCertain);
    return true;
}

}  // namespace

bool getDouble(double& value, const std::string& text) {
    return readNumber(value, text);
}
bool getFloat(float& value, const std::string& text) {
    return readNumber(value, text);
}

// The first letter is the positive hemisphere; `readAngle` expects exactly two, in lower case.
bool getLatitude(double& degrees, const std::string& text) {
    return readAngle(degrees, text, "ns");
}

bool getLongitude(double& degrees, const std::string& text) {
    return readAngle(degrees, text, "ew");
}

// The metadata type picks the table, so one name can have two readers: "slant range" is a double
// here and a float in `PredatorMetadata`.
bool setItem(UASDatalinkMetadata& metadata, const std::string& field, const std::string& text,
             bool isCertain) {
    return setIn(kDatalinkFields, metadata, field, text, isCertain);
}

bool setItem(PredatorMetadata& metadata, const std::string& field, const std::string& text,
             bool isCertain) {
    return setIn(kPredatorFields, metadata, field, text, isCertain);
}

}  // namespace quarnel::misb::fields
