#include "core/src/misb/ocr/fields/Fields.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <string_view>
#include <vector>

#include "quarnel/base/StringUtilities.h"
#include "quarnel/base/Timestamp.h"
#include "quarnel/misb/PredatorMetadata.h"
#include "quarnel/misb/UASDatalinkMetadata.h"

namespace quarnel::misb::fields {
namespace {

template <class Number>
bool readNumber(Number& value, std::string_view text) {
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    Number number;
    const char* const end = text.data() + text.size();
    const auto [stop, error] = std::from_chars(text.data(), end, number);
    if (error != std::errc() || stop != end || !std::isfinite(number)) return false;
    value = number;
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
    bool negative = std::signbit(numbers[0]);  // also for "-0"
    if (parts.size() > numbers.size()) {
        const auto letter = StringUtilities::toLowercase(StringUtilities::trim(parts[3]));
        if (letter != hemispheres.substr(0, 1) && letter != hemispheres.substr(1)) return false;
        if (letter == hemispheres.substr(1)) negative = !negative;
    }
    const double size =
        std::trunc(std::abs(numbers[0])) + std::trunc(numbers[1]) / 60 + numbers[2] / 3600;
    value = negative ? -size : size;
    return true;
}

bool getText(std::string& value, const std::string& text) {
    value = text;
    return true;
}

bool getDateTime(std::string& value, const std::string& text) {
    value = text;
    return Timestamp().setISO8601String(text);
}

bool getMicroseconds(unsigned long long& value, const std::string& text) {
    Timestamp time;
    if (!time.setISO8601String(text) || time.getYear() < 1970) return false;
    value = time.getPOSIXTime() * 1'000'000ull + time.getNanosecond() / 1000;
    return true;
}

template <class Value>
Value valueOf(bool (*read)(Value&, const std::string&));

template <auto set, auto read, class Metadata>
void store(Metadata& metadata, const std::string& text) {
    decltype(valueOf(read)) value{};
    if (read(value, text)) (metadata.*set)(value);
}

template <class Metadata>
struct Field {
    std::string_view name;
    void (*store)(Metadata& metadata, const std::string& text);
};

using Datalink = UASDatalinkMetadata;
constexpr Field<Datalink> kDatalinkFields[] = {
    {"unix timestamp", store<&Datalink::setUNIXTimestamp, getMicroseconds>},
    {"mission id", store<&Datalink::setMissionID, getText>},
    {"platform tail number", store<&Datalink::setPlatformTailNumber, getText>},
    {"platform heading angle", store<&Datalink::setPlatformHeadingAngle, getDouble>},
    {"platform pitch angle", store<&Datalink::setPlatformPitchAngle, getDouble>},
    {"platform roll angle", store<&Datalink::setPlatformRollAngle, getDouble>},
    {"platform true airspeed", store<&Datalink::setPlatformTrueAirspeed, getDouble>},
    {"platform indicated airspeed", store<&Datalink::setPlatformIndicatedAirspeed, getDouble>},
    {"platform designation", store<&Datalink::setPlatformDesignation, getText>},
    {"image source sensor", store<&Datalink::setImageSourceSensor, getText>},
    {"image coordinate system", store<&Datalink::setImageCoordinateSystem, getText>},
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
constexpr Field<Predator> kPredatorFields[] = {
    {"frame center latitude", store<&Predator::setFrameCenterLatitude, getLatitude>},
    {"frame center longitude", store<&Predator::setFrameCenterLongitude, getLongitude>},
    {"frame center elevation", store<&Predator::setFrameCenterElevation, getFloat>},
    {"image coordinate system", store<&Predator::setImageCoordinateSystem, getText>},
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
    {"image source device", store<&Predator::setImageSourceDevice, getText>},
    {"episode number", store<&Predator::setEpisodeNumber, getText>},
    {"device designation", store<&Predator::setDeviceDesignation, getText>},
};

template <class Metadata, std::size_t count>
bool setIn(const Field<Metadata> (&fields)[count], Metadata& metadata, const std::string& name,
           const std::string& text) {
    const auto* const field = std::ranges::find(fields, name, &Field<Metadata>::name);
    if (field == std::end(fields)) return false;
    field->store(metadata, text);
    return true;
}

}  // namespace

bool getDouble(double& value, const std::string& text) {
    return readNumber(value, text);
}
bool getFloat(float& value, const std::string& text) {
    return readNumber(value, text);
}

bool getLatitude(double& degrees, const std::string& text) {
    return readAngle(degrees, text, "ns");
}

bool getLongitude(double& degrees, const std::string& text) {
    return readAngle(degrees, text, "ew");
}

bool setItem(UASDatalinkMetadata& metadata, const std::string& field, const std::string& text) {
    return setIn(kDatalinkFields, metadata, field, text);
}

bool setItem(PredatorMetadata& metadata, const std::string& field, const std::string& text) {
    return setIn(kPredatorFields, metadata, field, text);
}

}  // namespace quarnel::misb::fields
