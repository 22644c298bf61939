#pragma once

#include "quarnel/base/Timestamp.h"
#include "quarnel/misb/MetadataSet.h"

namespace quarnel::gis {
class CameraMetadata;
class EGM;
}  // namespace quarnel::gis

namespace quarnel::codecs::cot {
class Event;
}

namespace quarnel::misb {

class PredatorESD;
class SecurityMetadata;
class UASDatalinkMetadata;

/// The Predator UAV basic universal set (MISB EG 0104). Texts travel only when they are below 256
/// bytes, and received numbers are not checked against the limits of their setters.
class QUARNEL_API PredatorMetadata : public MetadataSet {
public:
    enum FieldEnum : unsigned int {
        FRAME_CENTER_LATITUDE = 0,
        FRAME_CENTER_LONGITUDE = 1,
        FRAME_CENTER_ELEVATION = 2,
        IMAGE_COORDINATE_SYSTEM = 3,
        TARGET_WIDTH = 4,
        START_DATE_TIME = 5,
        EVENT_START_DATE_TIME = 6,
        USER_DEFINED_TIME_STAMP = 7,
        CORNER_LATITUDE_POINT_1 = 8,
        CORNER_LATITUDE_POINT_2 = 9,
        CORNER_LATITUDE_POINT_3 = 10,
        CORNER_LATITUDE_POINT_4 = 11,
        CORNER_LONGITUDE_POINT_1 = 12,
        CORNER_LONGITUDE_POINT_2 = 13,
        CORNER_LONGITUDE_POINT_3 = 14,
        CORNER_LONGITUDE_POINT_4 = 15,
        SLANT_RANGE = 16,
        SENSOR_ROLL_ANGLE = 17,
        ANGLE_TO_NORTH = 18,
        OBLIQUITY_ANGLE = 19,
        PLATFORM_ROLL_ANGLE = 20,
        PLATFORM_PITCH_ANGLE = 21,
        PLATFORM_HEADING_ANGLE = 22,
        HORIZONTAL_FIELD_OF_VIEW = 23,
        VERTICAL_FIELD_OF_VIEW = 24,
        DEVICE_ALTITUDE = 25,
        DEVICE_LATITUDE = 26,
        DEVICE_LONGITUDE = 27,
        IMAGE_SOURCE_DEVICE = 28,
        EPISODE_NUMBER = 29,
        DEVICE_DESIGNATION = 30,
        SECURITY_METADATA = 31,
    };

    /// Upper left, upper right, lower right, lower left.
    enum CornerPointEnum : unsigned int {
        CORNER_POINT_1,
        CORNER_POINT_2,
        CORNER_POINT_3,
        CORNER_POINT_4
    };
    enum CoTMessageTypeEnum : int { PLATFORM, SENSOR_POINT_OF_INTEREST };

    PredatorMetadata();

    static void getDefaultUniversalSetKey(unsigned char key[16]);
    using MetadataSet::getUniversalSetKey;
    using MetadataSet::setUniversalSetKey;

    bool update(const klv::UniversalSet& set);
    /// Merges the fields that have an item here, converted to its units, if they are in its range.
    bool update(const PredatorESD& esd);
    /// False also when the security item is malformed; the other items are then written.
    bool encode(klv::UniversalSet& set) const;
    bool copy(PredatorMetadata& target) const { return copyTo(target); }
    using MetadataSet::clear;
    void clear(FieldEnum field) { clearItem(field); }

    /// Both add to what their target holds, and carry on past a refused value, which makes them
    /// false. The angle to north is the azimuth plus 90; the obliquity is 180 less the elevation.
    /// An obliquity below 90 says that both are plain angles. Altitudes must be above sea level.
    bool update(const gis::CameraMetadata& camera);
    bool convert(gis::CameraMetadata& camera) const;
    /// Clears `datalink` and hands over the items that the sets share; false when one is refused.
    bool convert(UASDatalinkMetadata& datalink) const;
    /// Fills a Cursor-on-Target event for the platform, or for the point that the sensor looks at,
    /// and adds its details. False without a time stamp or position. With a null `geoid`, heights
    /// above sea level stand in for heights above the ellipsoid.
    bool encode(codecs::cot::Event& event, CoTMessageTypeEnum type, const std::string& platformType,
                gis::EGM* geoid) const;
    /// The roll of a camera on a pan and tilt mount. Needs the platform's heading, pitch and roll,
    /// the angle to north and the obliquity angle.
    bool calculateSensorRollAngle(double& degrees) const;

    /// To YYYYMMDDThhmmss.
    static std::string convert(const Timestamp& time);
    /// From that, with or without the T. Year 0 for a text of another length, and 0 for each field
    /// that is no number.
    static Timestamp convert(const std::string& dateTime);
    /// To "YYYY-MM-DD hh:mm:ss"; empty for a text of another length.
    static std::string formatDateTime(const std::string& dateTime);

    /// Degrees, -90 to 90.
    bool getFrameCenterLatitude(double& value) const { return get(FRAME_CENTER_LATITUDE, value); }
    bool setFrameCenterLatitude(double value) { return set(FRAME_CENTER_LATITUDE, value); }

    /// Degrees, -180 to 180.
    bool getFrameCenterLongitude(double& value) const { return get(FRAME_CENTER_LONGITUDE, value); }
    bool setFrameCenterLongitude(double value) { return set(FRAME_CENTER_LONGITUDE, value); }

    /// Metres.
    bool getFrameCenterElevation(double& value) const { return get(FRAME_CENTER_ELEVATION, value); }
    bool setFrameCenterElevation(float value) { return set(FRAME_CENTER_ELEVATION, value); }

    bool getImageCoordinateSystem(std::string& value) const {
        return get(IMAGE_COORDINATE_SYSTEM, value);
    }
    bool setImageCoordinateSystem(const std::string& value) {
        return set(IMAGE_COORDINATE_SYSTEM, value);
    }

    /// Metres, 0 to 99999.
    bool getTargetWidth(double& value) const { return get(TARGET_WIDTH, value); }
    bool setTargetWidth(float value) { return set(TARGET_WIDTH, value); }

    /// YYYYMMDDhhmmss or YYYYMMDDThhmmss; only the length is checked.
    bool getStartDateTime(std::string& value) const { return get(START_DATE_TIME, value); }
    bool setStartDateTime(const std::string& value) { return set(START_DATE_TIME, value); }

    /// YYYYMMDDhhmmss or YYYYMMDDThhmmss; only the length is checked.
    bool getEventStartDateTime(std::string& value) const {
        return get(EVENT_START_DATE_TIME, value);
    }
    bool setEventStartDateTime(const std::string& value) {
        return set(EVENT_START_DATE_TIME, value);
    }

    /// Microseconds since 1970.
    bool getUserDefinedTimeStamp(unsigned long long& value) const {
        return get(USER_DEFINED_TIME_STAMP, value);
    }
    bool setUserDefinedTimeStamp(unsigned long long value) {
        return set(USER_DEFINED_TIME_STAMP, value);
    }

    /// Degrees, -90 to 90.
    bool getCornerLatitude(double& value, CornerPointEnum corner) const {
        return get(cornerTag(CORNER_LATITUDE_POINT_1, corner), value);
    }
    bool setCornerLatitude(double value, CornerPointEnum corner) {
        return set(cornerTag(CORNER_LATITUDE_POINT_1, corner), value);
    }

    /// Degrees, -180 to 180.
    bool getCornerLongitude(double& value, CornerPointEnum corner) const {
        return get(cornerTag(CORNER_LONGITUDE_POINT_1, corner), value);
    }
    bool setCornerLongitude(double value, CornerPointEnum corner) {
        return set(cornerTag(CORNER_LONGITUDE_POINT_1, corner), value);
    }

    /// Metres, 0 to 99999.
    bool getSlantRange(double& value) const { return get(SLANT_RANGE, value); }
    bool setSlantRange(float value) { return set(SLANT_RANGE, value); }

    /// Degrees.
    bool getSensorRollAngle(double& value) const { return get(SENSOR_ROLL_ANGLE, value); }
    bool setSensorRollAngle(float value) { return set(SENSOR_ROLL_ANGLE, value); }

    /// Degrees, 0 to 360.
    bool getAngleToNorth(double& value) const { return get(ANGLE_TO_NORTH, value); }
    bool setAngleToNorth(float value) { return set(ANGLE_TO_NORTH, value); }

    /// Degrees.
    bool getObliquityAngle(double& value) const { return get(OBLIQUITY_ANGLE, value); }
    bool setObliquityAngle(float value) { return set(OBLIQUITY_ANGLE, value); }

    /// Degrees.
    bool getPlatformRollAngle(double& value) const { return get(PLATFORM_ROLL_ANGLE, value); }
    bool setPlatformRollAngle(float value) { return set(PLATFORM_ROLL_ANGLE, value); }

    /// Degrees.
    bool getPlatformPitchAngle(double& value) const { return get(PLATFORM_PITCH_ANGLE, value); }
    bool setPlatformPitchAngle(float value) { return set(PLATFORM_PITCH_ANGLE, value); }

    /// Degrees.
    bool getPlatformHeadingAngle(double& value) const { return get(PLATFORM_HEADING_ANGLE, value); }
    bool setPlatformHeadingAngle(float value) { return set(PLATFORM_HEADING_ANGLE, value); }

    /// Degrees, 0 to 180.
    bool getHorizontalFieldOfView(double& value) const {
        return get(HORIZONTAL_FIELD_OF_VIEW, value);
    }
    bool setHorizontalFieldOfView(float value) { return set(HORIZONTAL_FIELD_OF_VIEW, value); }

    /// Degrees, 0 to 180.
    bool getVerticalFieldOfView(double& value) const { return get(VERTICAL_FIELD_OF_VIEW, value); }
    bool setVerticalFieldOfView(float value) { return set(VERTICAL_FIELD_OF_VIEW, value); }

    /// Metres.
    bool getDeviceAltitude(double& value) const { return get(DEVICE_ALTITUDE, value); }
    bool setDeviceAltitude(float value) { return set(DEVICE_ALTITUDE, value); }

    /// Degrees, -90 to 90.
    bool getDeviceLatitude(double& value) const { return get(DEVICE_LATITUDE, value); }
    bool setDeviceLatitude(double value) { return set(DEVICE_LATITUDE, value); }

    /// Degrees, -180 to 180.
    bool getDeviceLongitude(double& value) const { return get(DEVICE_LONGITUDE, value); }
    bool setDeviceLongitude(double value) { return set(DEVICE_LONGITUDE, value); }

    bool getImageSourceDevice(std::string& value) const { return get(IMAGE_SOURCE_DEVICE, value); }
    bool setImageSourceDevice(const std::string& value) { return set(IMAGE_SOURCE_DEVICE, value); }

    bool getEpisodeNumber(std::string& value) const { return get(EPISODE_NUMBER, value); }
    bool setEpisodeNumber(const std::string& value) { return set(EPISODE_NUMBER, value); }

    bool getDeviceDesignation(std::string& value) const { return get(DEVICE_DESIGNATION, value); }
    bool setDeviceDesignation(const std::string& value) { return set(DEVICE_DESIGNATION, value); }

    /// As a whole KLV item with key and length, of at least 17 bytes.
    bool getSecurityMetadata(Buffer& value) const { return get(SECURITY_METADATA, value); }
    bool setSecurityMetadata(const Buffer& value);
    bool getSecurityMetadata(SecurityMetadata& value) const;
    bool setSecurityMetadata(const SecurityMetadata& value, bool asUniversalSet);

private:
    struct Definition;

    /// No item for a corner that does not exist.
    static unsigned int cornerTag(unsigned int first, CornerPointEnum corner) {
        return corner <= CORNER_POINT_4 ? first + corner : items::kTagLimit;
    }
};

}  // namespace quarnel::misb
