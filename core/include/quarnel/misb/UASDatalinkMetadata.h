/*
 * Keeps the telemetry of one UAS datalink set as items numbered by tag, and moves it to and from a
 * KLV local set, camera metadata, a Predator set and Cursor-on-Target events. Typed accessors tie
 * physical units, texts and codes to single tags and leave storage to the base class. Some
 * quantities exist twice, in a narrow or offset form and in a full one, and their setters do not
 * keep such pairs in step. Relative values lean on other items: offset corners on the frame
 * centre, sensor angles on the platform attitude. Nested sets are held as bytes under one tag.
 */
#pragma once

#include "quarnel/misb/MetadataSet.h"

namespace quarnel::gis {
// Naming the classes is enough for the reference and pointer parameters below. Code that calls the
// conversions has to include their headers.
class CameraMetadata;
class EGM;
class FourCorners;
}  // namespace quarnel::gis

namespace quarnel::codecs::cot {
class Event;
}

namespace quarnel::misb {

class CoreIdentifier;
class ImageHorizonPixels;
// PredatorMetadata converts to this class and this class to it. Each header only declares the
// other class, because including each other would leave one of them undeclared where the other
// needs it.
class PredatorMetadata;
class RemoteVideoTerminalData;
class SecurityMetadata;
class VMTIData;

/// The platform, sensor, target and weather telemetry of MISB ST 0601, tags 1 to 94. `update`
/// merges, and accepts any version of the key. Setters take texts of 1 to 127 bytes. Nested sets
/// are offered typed, and as their value bytes without key and length.
class QUARNEL_API UASDatalinkMetadata : public MetadataSet {
public:
    /// `OUT_OF_RANGE` and `ERROR_INDICATOR` are what the item's reserved code stands for.
    enum StatusEnum { NOT_SET, VALID, OUT_OF_RANGE, ERROR_INDICATOR };
    /// Upper left, upper right, lower right, lower left.
    enum CornerPointEnum : unsigned int {
        // The position counts from 0, so CORNER_POINT_1 is 0; cornerTag multiplies it to find the
        // item, which fixes the order of these four.
        CORNER_POINT_1,
        CORNER_POINT_2,
        CORNER_POINT_3,
        CORNER_POINT_4
    };
    enum CoTMessageTypeEnum : int { PLATFORM, SENSOR_POINT_OF_INTEREST };

    UASDatalinkMetadata();

    static void getDefaultLocalSetKey(unsigned char key[16]);
    using MetadataSet::getLocalSetKey;
    using MetadataSet::setLocalSetKey;
    // Fills the caller's 16 bytes and nothing else. The key has an effect on an object only when
    // handed to its setLocalSetKey.
    static void getExperimentalLocalSetKey(unsigned char key[16]);

    // Items that the new set lacks keep their old values. To see one packet by itself, clear the
    // object first.
    bool update(const klv::LocalSet& set) { return updateFrom(set); }
    bool encode(klv::LocalSet& set) const { return encodeInto(set); }
    bool copy(UASDatalinkMetadata& target) const { return copyTo(target); }
    using MetadataSet::clear;
    /// False outside 1 to 94.
    bool clear(unsigned int tag);

    /// Whether the minimum set of MISB ST 0902 is present, with a complete security marking.
    bool hasMinimumMetadataSet(bool waiveChecksum) const;
    /// Whether all eight offset corner items are present.
    bool fourCornersSet() const;
    // Looks at latitude and longitude only; the elevation and the ellipsoid height of the centre
    // may still be missing.
    bool frameCenterSet() const { return has({FRAME_CENTER_LATITUDE, FRAME_CENTER_LONGITUDE}); }

    /// Both add to what their target holds, and carry on past a refused value, which makes them
    /// false. The camera's angles become angles relative to the platform attitude held here.
    bool update(const gis::CameraMetadata& camera);
    // The opposite direction of the update above. For that one the platform's heading, pitch and
    // roll must already be in this set, since the relative sensor angles are worked out against
    // them.
    bool convert(gis::CameraMetadata& camera) const;
    /// Has `footprint` computed from this set. With `writeBack`, its centre and corners replace
    /// those of the set.
    bool calculateFourCorners(gis::FourCorners& footprint, bool writeBack);
    /// Clears `predator` and hands over the items that the sets share; false when one is refused.
    bool convert(PredatorMetadata& predator) const;
    /// Fills a Cursor-on-Target event for the platform, or for the point that the sensor looks at,
    /// and adds its details. False without a time stamp or position. With a null `geoid`, heights
    /// above sea level stand in for heights above the ellipsoid.
    bool encode(codecs::cot::Event& event, CoTMessageTypeEnum type, const std::string& platformType,
                gis::EGM* geoid) const;

    /// As received, and not verified; `encode` always computes its own.
    bool getChecksum(unsigned short& value) const { return get(CHECKSUM, value); }
    bool setChecksum(unsigned short value) { return set(CHECKSUM, value); }

    /// Microseconds since 1970.
    bool getUNIXTimestamp(unsigned long long& value) const { return get(UNIX_TIMESTAMP, value); }
    // A time in milliseconds has to be multiplied by 1000 first: 1500 ms after the epoch is
    // 1500000.
    bool setUNIXTimestamp(unsigned long long value) { return set(UNIX_TIMESTAMP, value); }

    bool getMissionID(std::string& value) const { return get(MISSION_ID, value); }
    // The limit counts bytes, so a letter that takes two bytes in UTF-8 counts twice. An empty
    // text is below the limit and cannot be used to remove the item; clear(3) does that.
    bool setMissionID(const std::string& value) { return set(MISSION_ID, value); }

    bool getPlatformTailNumber(std::string& value) const {
        return get(PLATFORM_TAIL_NUMBER, value);
    }
    bool setPlatformTailNumber(const std::string& value) {
        return set(PLATFORM_TAIL_NUMBER, value);
    }

    /// Degrees, 0 to 360.
    bool getPlatformHeadingAngle(double& value) const { return get(PLATFORM_HEADING_ANGLE, value); }
    // Negative angles are outside the range: 10 degrees west of north is 350, not -10.
    bool setPlatformHeadingAngle(double value) { return set(PLATFORM_HEADING_ANGLE, value); }

    /// Degrees, -20 to 20.
    StatusEnum getPlatformPitchAngle(double& value) const {
        // The result is a status, not a truth value. NOT_SET is 0 and the other three are not, so
        // a plain if would also accept OUT_OF_RANGE and ERROR_INDICATOR; compare with VALID before
        // using the output. The same holds for each getter here that returns StatusEnum.
        return measure<StatusEnum>(PLATFORM_PITCH_ANGLE, value);
    }
    // A pitch of 35 degrees needs setPlatformPitchAngleFull. That is item 90, this is item 6, and
    // neither setter touches the other, so clear the one that is out of date.
    bool setPlatformPitchAngle(double value) { return set(PLATFORM_PITCH_ANGLE, value); }

    /// Degrees, -50 to 50.
    StatusEnum getPlatformRollAngle(double& value) const {
        return measure<StatusEnum>(PLATFORM_ROLL_ANGLE, value);
    }
    // Same split as for pitch, but with its limit at 50: a roll of 60 fits only the full item 91.
    bool setPlatformRollAngle(double value) { return set(PLATFORM_ROLL_ANGLE, value); }

    /// Metres a second, 0 to 255.
    bool getPlatformTrueAirspeed(double& value) const { return get(PLATFORM_TRUE_AIRSPEED, value); }
    // Speeds in knots must be converted first: 100 knots are about 51.4.
    bool setPlatformTrueAirspeed(double value) { return set(PLATFORM_TRUE_AIRSPEED, value); }

    /// Metres a second, 0 to 255.
    bool getPlatformIndicatedAirspeed(double& value) const {
        return get(PLATFORM_INDICATED_AIRSPEED, value);
    }
    bool setPlatformIndicatedAirspeed(double value) {
        return set(PLATFORM_INDICATED_AIRSPEED, value);
    }

    bool getPlatformDesignation(std::string& value) const {
        return get(PLATFORM_DESIGNATION, value);
    }
    bool setPlatformDesignation(const std::string& value) {
        return set(PLATFORM_DESIGNATION, value);
    }

    bool getImageSourceSensor(std::string& value) const { return get(IMAGE_SOURCE_SENSOR, value); }
    bool setImageSourceSensor(const std::string& value) { return set(IMAGE_SOURCE_SENSOR, value); }

    bool getImageCoordinateSystem(std::string& value) const {
        return get(IMAGE_COORDINATE_SYSTEM, value);
    }
    bool setImageCoordinateSystem(const std::string& value) {
        return set(IMAGE_COORDINATE_SYSTEM, value);
    }

    /// Degrees, -90 to 90.
    StatusEnum getSensorLatitude(double& value) const {
        return measure<StatusEnum>(SENSOR_LATITUDE, value);
    }
    bool setSensorLatitude(double value) { return set(SENSOR_LATITUDE, value); }

    /// Degrees, -180 to 180.
    StatusEnum getSensorLongitude(double& value) const {
        return measure<StatusEnum>(SENSOR_LONGITUDE, value);
    }
    bool setSensorLongitude(double value) { return set(SENSOR_LONGITUDE, value); }

    /// Metres above mean sea level, -900 to 19000.
    bool getSensorTrueAltitude(double& value) const { return get(SENSOR_TRUE_ALTITUDE, value); }
    // Item 15 counts from mean sea level and item 75, the ellipsoid height, from the ellipsoid.
    // Neither setter converts one into the other, so writing the same number to both would
    // describe two different heights.
    bool setSensorTrueAltitude(double value) { return set(SENSOR_TRUE_ALTITUDE, value); }

    /// Degrees, 0 to 180.
    bool getSensorHorizontalFieldOfView(double& value) const {
        return get(SENSOR_HORIZONTAL_FIELD_OF_VIEW, value);
    }
    bool setSensorHorizontalFieldOfView(double value) {
        return set(SENSOR_HORIZONTAL_FIELD_OF_VIEW, value);
    }

    /// Degrees, 0 to 180.
    bool getSensorVerticalFieldOfView(double& value) const {
        return get(SENSOR_VERTICAL_FIELD_OF_VIEW, value);
    }
    bool setSensorVerticalFieldOfView(double value) {
        return set(SENSOR_VERTICAL_FIELD_OF_VIEW, value);
    }

    /// Degrees, 0 to 360.
    bool getSensorRelativeAzimuthAngle(double& value) const {
        return get(SENSOR_RELATIVE_AZIMUTH_ANGLE, value);
    }
    // Measured from the platform, not from north, and not negative: -90 has to be passed as 270.
    bool setSensorRelativeAzimuthAngle(double value) {
        return set(SENSOR_RELATIVE_AZIMUTH_ANGLE, value);
    }

    /// Degrees, -180 to 180.
    StatusEnum getSensorRelativeElevationAngle(double& value) const {
        return measure<StatusEnum>(SENSOR_RELATIVE_ELEVATION_ANGLE, value);
    }
    // Signed, unlike the relative azimuth and roll beside it, which run from 0 to 360. Adding 360
    // to a negative angle would put it out of range.
    bool setSensorRelativeElevationAngle(double value) {
        return set(SENSOR_RELATIVE_ELEVATION_ANGLE, value);
    }

    /// Degrees, 0 to 360.
    bool getSensorRelativeRollAngle(double& value) const {
        return get(SENSOR_RELATIVE_ROLL_ANGLE, value);
    }
    bool setSensorRelativeRollAngle(double value) { return set(SENSOR_RELATIVE_ROLL_ANGLE, value); }

    /// Metres, 0 to 5000000.
    bool getSlantRange(double& value) const { return get(SLANT_RANGE, value); }
    bool setSlantRange(double value) { return set(SLANT_RANGE, value); }

    /// Metres, 0 to 10000.
    bool getTargetWidth(double& value) const { return get(TARGET_WIDTH, value); }
    // PredatorMetadata allows widths up to 99999, so one of 20000 metres is valid there but
    // refused here, and its conversion to this class then returns false.
    bool setTargetWidth(double value) { return set(TARGET_WIDTH, value); }

    /// Degrees, -90 to 90.
    StatusEnum getFrameCenterLatitude(double& value) const {
        return measure<StatusEnum>(FRAME_CENTER_LATITUDE, value);
    }
    // The offset corners count from this point. With a centre at 45.0 an offset of 0.01 means
    // 45.01; after moving the centre to 46.0 the same stored offset means 46.01. Write the centre
    // and the offsets together.
    bool setFrameCenterLatitude(double value) { return set(FRAME_CENTER_LATITUDE, value); }

    /// Degrees, -180 to 180.
    StatusEnum getFrameCenterLongitude(double& value) const {
        return measure<StatusEnum>(FRAME_CENTER_LONGITUDE, value);
    }
    bool setFrameCenterLongitude(double value) { return set(FRAME_CENTER_LONGITUDE, value); }

    /// Metres above mean sea level, -900 to 19000.
    bool getFrameCenterElevation(double& value) const { return get(FRAME_CENTER_ELEVATION, value); }
    // Above sea level; item 78 holds the height over the ellipsoid and is set separately.
    bool setFrameCenterElevation(double value) { return set(FRAME_CENTER_ELEVATION, value); }

    /// Degrees from the frame centre, -0.075 to 0.075.
    StatusEnum getOffsetCornerLatitude(CornerPointEnum corner, double& value) const {
        // cornerTag turns the corner into the tag: for CORNER_POINT_3, whose value is 2, it is 26
        // + 2 * 2 = 30. A value outside the enumeration yields tag 0, which is no item.
        return measure<StatusEnum>(cornerTag(OFFSET_CORNER_LATITUDE_1, corner), value);
    }
    // 0.075 degrees of latitude are about 8.3 km, so corners farther from the centre need the full
    // corner items. The corner comes first here and second in PredatorMetadata.
    bool setOffsetCornerLatitude(CornerPointEnum corner, double value) {
        return set(cornerTag(OFFSET_CORNER_LATITUDE_1, corner), value);
    }

    /// Degrees from the frame centre, -0.075 to 0.075.
    StatusEnum getOffsetCornerLongitude(CornerPointEnum corner, double& value) const {
        return measure<StatusEnum>(cornerTag(OFFSET_CORNER_LONGITUDE_1, corner), value);
    }
    // Longitudes take the odd tags 27, 29, 31 and 33. A difference taken across the 180 degree
    // meridian must be wrapped first: from 179.99 to -179.99 it is 0.02, not -359.98.
    bool setOffsetCornerLongitude(CornerPointEnum corner, double value) {
        return set(cornerTag(OFFSET_CORNER_LONGITUDE_1, corner), value);
    }

    bool getIcingDetected(unsigned char& value) const { return get(ICING_DETECTED, value); }
    bool setIcingDetected(unsigned char value) { return set(ICING_DETECTED, value); }

    /// Degrees, 0 to 360.
    bool getWindDirection(double& value) const { return get(WIND_DIRECTION, value); }
    bool setWindDirection(double value) { return set(WIND_DIRECTION, value); }

    /// Metres a second, 0 to 100.
    bool getWindSpeed(double& value) const { return get(WIND_SPEED, value); }
    bool setWindSpeed(double value) { return set(WIND_SPEED, value); }

    /// Millibar, 0 to 5000.
    bool getStaticPressure(double& value) const { return get(STATIC_PRESSURE, value); }
    bool setStaticPressure(double value) { return set(STATIC_PRESSURE, value); }

    /// Metres, -900 to 19000.
    bool getDensityAltitude(double& value) const { return get(DENSITY_ALTITUDE, value); }
    bool setDensityAltitude(double value) { return set(DENSITY_ALTITUDE, value); }

    /// Degrees Celsius, -128 to 127.
    bool getOutsideAirTemperature(double& value) const {
        return get(OUTSIDE_AIR_TEMPERATURE, value);
    }
    bool setOutsideAirTemperature(double value) { return set(OUTSIDE_AIR_TEMPERATURE, value); }

    /// Degrees, -90 to 90.
    StatusEnum getTargetLocationLatitude(double& value) const {
        return measure<StatusEnum>(TARGET_LOCATION_LATITUDE, value);
    }
    bool setTargetLocationLatitude(double value) { return set(TARGET_LOCATION_LATITUDE, value); }

    /// Degrees, -180 to 180.
    StatusEnum getTargetLocationLongitude(double& value) const {
        return measure<StatusEnum>(TARGET_LOCATION_LONGITUDE, value);
    }
    bool setTargetLocationLongitude(double value) { return set(TARGET_LOCATION_LONGITUDE, value); }

    /// Metres, -900 to 19000.
    bool getTargetLocationElevation(double& value) const {
        return get(TARGET_LOCATION_ELEVATION, value);
    }
    bool setTargetLocationElevation(double value) { return set(TARGET_LOCATION_ELEVATION, value); }

    /// Pixels, up to 511; the lowest bit is dropped.
    bool getTargetTrackGateWidth(unsigned short& value) const {
        return getGateSize(TARGET_TRACK_GATE_WIDTH, value);
    }
    bool setTargetTrackGateWidth(unsigned short value) {
        // Half the width is stored: 101 becomes 50 and reads back as 100. The limit follows from
        // this, as 511 / 2 is 255, the most that one byte holds, while 512 would need 256.
        return set(TARGET_TRACK_GATE_WIDTH, value / 2);
    }

    /// Pixels, up to 511; the lowest bit is dropped.
    bool getTargetTrackGateHeight(unsigned short& value) const {
        return getGateSize(TARGET_TRACK_GATE_HEIGHT, value);
    }
    bool setTargetTrackGateHeight(unsigned short value) {
        return set(TARGET_TRACK_GATE_HEIGHT, value / 2);
    }

    /// Metres, 0 to 4095.
    bool getTargetErrorEstimateCE90(double& value) const {
        return get(TARGET_ERROR_ESTIMATE_CE90, value);
    }
    bool setTargetErrorEstimateCE90(double value) { return set(TARGET_ERROR_ESTIMATE_CE90, value); }

    /// Metres, 0 to 4095.
    bool getTargetErrorEstimateLE90(double& value) const {
        return get(TARGET_ERROR_ESTIMATE_LE90, value);
    }
    bool setTargetErrorEstimateLE90(double value) { return set(TARGET_ERROR_ESTIMATE_LE90, value); }

    bool getGenericFlagData(unsigned char& value) const { return get(GENERIC_FLAG_DATA, value); }
    // Replaces the whole byte. To change one flag, read the byte, alter its bit and write it back.
    bool setGenericFlagData(unsigned char value) { return set(GENERIC_FLAG_DATA, value); }

    // The value bytes only, without key and length. PredatorMetadata's security item carries both,
    // so its bytes cannot be used here, nor these there.
    bool getSecurityLocalMetadataSet(Buffer& value) const {
        return get(SECURITY_LOCAL_METADATA_SET, value);
    }
    bool setSecurityLocalMetadataSet(const Buffer& value) {
        return set(SECURITY_LOCAL_METADATA_SET, value);
    }
    bool getSecurityLocalMetadataSet(SecurityMetadata& value) const;
    // Stores an encoded copy. Later changes to the marking object do not reach this set until it
    // is stored again.
    bool setSecurityLocalMetadataSet(const SecurityMetadata& value);

    /// Millibar, 0 to 5000.
    bool getDifferentialPressure(double& value) const { return get(DIFFERENTIAL_PRESSURE, value); }
    bool setDifferentialPressure(double value) { return set(DIFFERENTIAL_PRESSURE, value); }

    /// Degrees, -20 to 20.
    StatusEnum getPlatformAngleOfAttack(double& value) const {
        return measure<StatusEnum>(PLATFORM_ANGLE_OF_ATTACK, value);
    }
    // For more than 20 degrees either way there is item 92, the full angle, which is written
    // separately.
    bool setPlatformAngleOfAttack(double value) { return set(PLATFORM_ANGLE_OF_ATTACK, value); }

    /// Metres a second, -180 to 180.
    StatusEnum getPlatformVerticalSpeed(double& value) const {
        return measure<StatusEnum>(PLATFORM_VERTICAL_SPEED, value);
    }
    bool setPlatformVerticalSpeed(double value) { return set(PLATFORM_VERTICAL_SPEED, value); }

    /// Degrees, -20 to 20.
    StatusEnum getPlatformSideslipAngle(double& value) const {
        return measure<StatusEnum>(PLATFORM_SIDESLIP_ANGLE, value);
    }
    // Its full counterpart, item 93, reaches 180 degrees, where the other full platform angles
    // stop at 90.
    bool setPlatformSideslipAngle(double value) { return set(PLATFORM_SIDESLIP_ANGLE, value); }

    /// Millibar, 0 to 5000.
    bool getAirfieldBarometricPressure(double& value) const {
        return get(AIRFIELD_BAROMETRIC_PRESSURE, value);
    }
    bool setAirfieldBarometricPressure(double value) {
        return set(AIRFIELD_BAROMETRIC_PRESSURE, value);
    }

    /// Metres, -900 to 19000.
    bool getAirfieldElevation(double& value) const { return get(AIRFIELD_ELEVATION, value); }
    bool setAirfieldElevation(double value) { return set(AIRFIELD_ELEVATION, value); }

    /// Percent, 0 to 100.
    bool getRelativeHumidity(double& value) const { return get(RELATIVE_HUMIDITY, value); }
    bool setRelativeHumidity(double value) { return set(RELATIVE_HUMIDITY, value); }

    /// Metres a second, 0 to 255.
    bool getPlatformGroundSpeed(double& value) const { return get(PLATFORM_GROUND_SPEED, value); }
    bool setPlatformGroundSpeed(double value) { return set(PLATFORM_GROUND_SPEED, value); }

    /// Metres, 0 to 5000000.
    bool getGroundRange(double& value) const { return get(GROUND_RANGE, value); }
    bool setGroundRange(double value) { return set(GROUND_RANGE, value); }

    /// Kilograms, 0 to 10000.
    bool getPlatformFuelRemaining(double& value) const {
        return get(PLATFORM_FUEL_REMAINING, value);
    }
    bool setPlatformFuelRemaining(double value) { return set(PLATFORM_FUEL_REMAINING, value); }

    bool getPlatformCallSign(std::string& value) const { return get(PLATFORM_CALL_SIGN, value); }
    bool setPlatformCallSign(const std::string& value) { return set(PLATFORM_CALL_SIGN, value); }

    bool getWeaponLoad(unsigned short& value) const { return get(WEAPON_LOAD, value); }
    bool setWeaponLoad(unsigned short value) { return set(WEAPON_LOAD, value); }

    bool getWeaponFired(unsigned char& value) const { return get(WEAPON_FIRED, value); }
    bool setWeaponFired(unsigned char value) { return set(WEAPON_FIRED, value); }

    bool getLaserPRFCode(unsigned short& value) const { return get(LASER_PRF_CODE, value); }
    bool setLaserPRFCode(unsigned short value) { return set(LASER_PRF_CODE, value); }

    // A number that stands for the field of view, not a text, in spite of the name; nothing here
    // translates it.
    bool getSensorFieldOfViewName(unsigned char& value) const {
        return get(SENSOR_FIELD_OF_VIEW_NAME, value);
    }
    bool setSensorFieldOfViewName(unsigned char value) {
        return set(SENSOR_FIELD_OF_VIEW_NAME, value);
    }

    /// Degrees, 0 to 360.
    bool getPlatformMagneticHeading(double& value) const {
        return get(PLATFORM_MAGNETIC_HEADING, value);
    }
    // Kept apart from the platform heading in item 5. This setter applies no correction between
    // the two, so the caller supplies both.
    bool setPlatformMagneticHeading(double value) { return set(PLATFORM_MAGNETIC_HEADING, value); }

    bool getUASLDSVersionNumber(unsigned char& value) const {
        return get(UAS_LDS_VERSION_NUMBER, value);
    }
    bool setUASLDSVersionNumber(unsigned char value) { return set(UAS_LDS_VERSION_NUMBER, value); }

    /// MISB ST 0601 reserves this item without defining it.
    bool getTargetLocationCovarianceMatrix() const { return false; }
    // Takes no value and changes nothing. The item, 66, has no enumerator either, so neither
    // accessor reaches the store.
    bool setTargetLocationCovarianceMatrix() { return false; }

    /// Degrees, -90 to 90.
    StatusEnum getAlternatePlatformLatitude(double& value) const {
        return measure<StatusEnum>(ALTERNATE_PLATFORM_LATITUDE, value);
    }
    bool setAlternatePlatformLatitude(double value) {
        return set(ALTERNATE_PLATFORM_LATITUDE, value);
    }

    /// Degrees, -180 to 180.
    StatusEnum getAlternatePlatformLongitude(double& value) const {
        return measure<StatusEnum>(ALTERNATE_PLATFORM_LONGITUDE, value);
    }
    bool setAlternatePlatformLongitude(double value) {
        return set(ALTERNATE_PLATFORM_LONGITUDE, value);
    }

    /// Metres, -900 to 19000.
    bool getAlternatePlatformAltitude(double& value) const {
        return get(ALTERNATE_PLATFORM_ALTITUDE, value);
    }
    bool setAlternatePlatformAltitude(double value) {
        return set(ALTERNATE_PLATFORM_ALTITUDE, value);
    }

    bool getAlternatePlatformName(std::string& value) const {
        return get(ALTERNATE_PLATFORM_NAME, value);
    }
    bool setAlternatePlatformName(const std::string& value) {
        return set(ALTERNATE_PLATFORM_NAME, value);
    }

    /// Degrees, 0 to 360.
    bool getAlternatePlatformHeading(double& value) const {
        return get(ALTERNATE_PLATFORM_HEADING, value);
    }
    bool setAlternatePlatformHeading(double value) {
        return set(ALTERNATE_PLATFORM_HEADING, value);
    }

    /// Microseconds since 1970.
    bool getEventStartTimeUTC(unsigned long long& value) const {
        return get(EVENT_START_TIME_UTC, value);
    }
    // Has the same unit as the UNIX timestamp of item 2, so the two can be subtracted directly: a
    // difference of 5000000 is five seconds. Both are unsigned, so take the earlier from the
    // later.
    bool setEventStartTimeUTC(unsigned long long value) { return set(EVENT_START_TIME_UTC, value); }

    bool getRVTLocalDataSet(Buffer& value) const { return get(RVT_LOCAL_DATA_SET, value); }
    bool setRVTLocalDataSet(const Buffer& value) { return set(RVT_LOCAL_DATA_SET, value); }
    bool getRVTLocalDataSet(RemoteVideoTerminalData& value) const;
    bool setRVTLocalDataSet(const RemoteVideoTerminalData& value);

    bool getVMTILocalDataSet(Buffer& value) const { return get(VMTI_LOCAL_DATA_SET, value); }
    bool setVMTILocalDataSet(const Buffer& value) { return set(VMTI_LOCAL_DATA_SET, value); }
    /// Templates, so that only their users depend on the VMTI classes. `embedded` leaves the VMTI
    /// set's own checksum out.
    template <std::same_as<VMTIData> VMTI>
    bool getVMTILocalDataSet(VMTI& value) const {
        // The item holds only value bytes, so a key has to be supplied before they form a local
        // set again. The VMTI default is used, whatever key the sender's object had.
        klv::Key key;
        VMTI::getDefaultLocalSetKey(key.data());
        klv::LocalSet nested;
        Buffer bytes;
        // Each step needs the one before: fetch the bytes, wrap them with the key, then parse. The
        // chain stops at the first failure, so the caller's object is untouched when the item is
        // absent or cannot be wrapped.
        return getVMTILocalDataSet(bytes) && nested.set(key.data(), bytes) && value.update(nested);
    }
    template <std::same_as<VMTIData> VMTI>
    bool setVMTILocalDataSet(const VMTI& value, bool embedded) {
        klv::LocalSet nested;
        // Encoding comes first, so a failure there leaves the item that is already held as it was.
        // Only the nested set's bytes are kept, which is why the getter has to supply a key.
        return value.encode(nested, embedded) && set(VMTI_LOCAL_DATA_SET, nested.getBytes());
    }

    /// Metres, -900 to 19000.
    bool getSensorEllipsoidHeight(double& value) const {
        return get(SENSOR_ELLIPSOID_HEIGHT, value);
    }
    bool setSensorEllipsoidHeight(double value) { return set(SENSOR_ELLIPSOID_HEIGHT, value); }

    /// Metres, -900 to 19000.
    bool getAlternatePlatformEllipsoidHeight(double& value) const {
        return get(ALTERNATE_PLATFORM_ELLIPSOID_HEIGHT, value);
    }
    // Belongs with item 69 as the sensor's ellipsoid height does with item 15; each of the four is
    // set by itself.
    bool setAlternatePlatformEllipsoidHeight(double value) {
        return set(ALTERNATE_PLATFORM_ELLIPSOID_HEIGHT, value);
    }

    bool getOperationalMode(unsigned char& value) const { return get(OPERATIONAL_MODE, value); }
    bool setOperationalMode(unsigned char value) { return set(OPERATIONAL_MODE, value); }

    /// Metres, -900 to 19000.
    bool getFrameCenterHeightAboveEllipsoid(double& value) const {
        return get(FRAME_CENTER_HEIGHT_ABOVE_ELLIPSOID, value);
    }
    bool setFrameCenterHeightAboveEllipsoid(double value) {
        return set(FRAME_CENTER_HEIGHT_ABOVE_ELLIPSOID, value);
    }

    /// Metres a second, -327 to 327.
    StatusEnum getSensorNorthVelocity(double& value) const {
        return measure<StatusEnum>(SENSOR_NORTH_VELOCITY, value);
    }
    // Positive to the north and negative to the south. With 30 here and -40 to the east, the
    // sensor moves at 50 metres a second, roughly to the north-west.
    bool setSensorNorthVelocity(double value) { return set(SENSOR_NORTH_VELOCITY, value); }

    /// Metres a second, -327 to 327.
    StatusEnum getSensorEastVelocity(double& value) const {
        return measure<StatusEnum>(SENSOR_EAST_VELOCITY, value);
    }
    bool setSensorEastVelocity(double value) { return set(SENSOR_EAST_VELOCITY, value); }

    bool getImageHorizonPixelPack(Buffer& value) const {
        return get(IMAGE_HORIZON_PIXEL_PACK, value);
    }
    bool setImageHorizonPixelPack(const Buffer& value) {
        return set(IMAGE_HORIZON_PIXEL_PACK, value);
    }
    bool getImageHorizonPixelPack(ImageHorizonPixels& value) const;
    bool setImageHorizonPixelPack(const ImageHorizonPixels& value);

    /// Degrees, -90 to 90.
    StatusEnum getCornerLatitudeFull(CornerPointEnum corner, double& value) const {
        return measure<StatusEnum>(cornerTag(CORNER_LATITUDE_FULL_1, corner), value);
    }
    // A whole latitude, not an offset, so it does not depend on the frame centre. The four
    // latitudes are items 82, 84, 86 and 88; fourCornersSet looks at the offset items and does not
    // count these.
    bool setCornerLatitudeFull(CornerPointEnum corner, double value) {
        return set(cornerTag(CORNER_LATITUDE_FULL_1, corner), value);
    }

    /// Degrees, -180 to 180.
    StatusEnum getCornerLongitudeFull(CornerPointEnum corner, double& value) const {
        return measure<StatusEnum>(cornerTag(CORNER_LONGITUDE_FULL_1, corner), value);
    }
    // Takes the odd tags 83 to 89. Setting these does not update the offset corners in items 27 to
    // 33.
    bool setCornerLongitudeFull(CornerPointEnum corner, double value) {
        return set(cornerTag(CORNER_LONGITUDE_FULL_1, corner), value);
    }

    /// Degrees, -90 to 90.
    StatusEnum getPlatformPitchAngleFull(double& value) const {
        return measure<StatusEnum>(PLATFORM_PITCH_ANGLE_FULL, value);
    }
    bool setPlatformPitchAngleFull(double value) { return set(PLATFORM_PITCH_ANGLE_FULL, value); }

    /// Degrees, -90 to 90.
    StatusEnum getPlatformRollAngleFull(double& value) const {
        return measure<StatusEnum>(PLATFORM_ROLL_ANGLE_FULL, value);
    }
    bool setPlatformRollAngleFull(double value) { return set(PLATFORM_ROLL_ANGLE_FULL, value); }

    /// Degrees, -90 to 90.
    StatusEnum getPlatformAngleOfAttackFull(double& value) const {
        return measure<StatusEnum>(PLATFORM_ANGLE_OF_ATTACK_FULL, value);
    }
    bool setPlatformAngleOfAttackFull(double value) {
        return set(PLATFORM_ANGLE_OF_ATTACK_FULL, value);
    }

    /// Degrees, -180 to 180.
    StatusEnum getPlatformSideslipAngleFull(double& value) const {
        return measure<StatusEnum>(PLATFORM_SIDESLIP_ANGLE_FULL, value);
    }
    bool setPlatformSideslipAngleFull(double value) {
        return set(PLATFORM_SIDESLIP_ANGLE_FULL, value);
    }

    bool getMIISCoreIdentifier(Buffer& value) const { return get(MIIS_CORE_IDENTIFIER, value); }
    bool setMIISCoreIdentifier(const Buffer& value) { return set(MIIS_CORE_IDENTIFIER, value); }
    bool getMIISCoreIdentifier(CoreIdentifier& value) const;
    bool setMIISCoreIdentifier(const CoreIdentifier& value);

private:
    struct Definition;

    // The values are the tags of the set as they travel, so they cannot be renumbered. 66 is left
    // out, between the version number and the alternate platform latitude.
    enum ItemEnum : unsigned int {
        CHECKSUM = 1,
        UNIX_TIMESTAMP = 2,
        MISSION_ID = 3,
        PLATFORM_TAIL_NUMBER = 4,
        PLATFORM_HEADING_ANGLE = 5,
        PLATFORM_PITCH_ANGLE = 6,
        PLATFORM_ROLL_ANGLE = 7,
        PLATFORM_TRUE_AIRSPEED = 8,
        PLATFORM_INDICATED_AIRSPEED = 9,
        PLATFORM_DESIGNATION = 10,
        IMAGE_SOURCE_SENSOR = 11,
        IMAGE_COORDINATE_SYSTEM = 12,
        SENSOR_LATITUDE = 13,
        SENSOR_LONGITUDE = 14,
        SENSOR_TRUE_ALTITUDE = 15,
        SENSOR_HORIZONTAL_FIELD_OF_VIEW = 16,
        SENSOR_VERTICAL_FIELD_OF_VIEW = 17,
        SENSOR_RELATIVE_AZIMUTH_ANGLE = 18,
        SENSOR_RELATIVE_ELEVATION_ANGLE = 19,
        SENSOR_RELATIVE_ROLL_ANGLE = 20,
        SLANT_RANGE = 21,
        TARGET_WIDTH = 22,
        FRAME_CENTER_LATITUDE = 23,
        FRAME_CENTER_LONGITUDE = 24,
        FRAME_CENTER_ELEVATION = 25,
        // Latitude and longitude alternate from here to 33. cornerTag steps by two through them,
        // so the eight values must keep this pattern.
        OFFSET_CORNER_LATITUDE_1 = 26,
        OFFSET_CORNER_LONGITUDE_1 = 27,
        OFFSET_CORNER_LATITUDE_2 = 28,
        OFFSET_CORNER_LONGITUDE_2 = 29,
        OFFSET_CORNER_LATITUDE_3 = 30,
        OFFSET_CORNER_LONGITUDE_3 = 31,
        OFFSET_CORNER_LATITUDE_4 = 32,
        OFFSET_CORNER_LONGITUDE_4 = 33,
        ICING_DETECTED = 34,
        WIND_DIRECTION = 35,
        WIND_SPEED = 36,
        STATIC_PRESSURE = 37,
        DENSITY_ALTITUDE = 38,
        OUTSIDE_AIR_TEMPERATURE = 39,
        TARGET_LOCATION_LATITUDE = 40,
        TARGET_LOCATION_LONGITUDE = 41,
        TARGET_LOCATION_ELEVATION = 42,
        TARGET_TRACK_GATE_WIDTH = 43,
        TARGET_TRACK_GATE_HEIGHT = 44,
        TARGET_ERROR_ESTIMATE_CE90 = 45,
        TARGET_ERROR_ESTIMATE_LE90 = 46,
        GENERIC_FLAG_DATA = 47,
        SECURITY_LOCAL_METADATA_SET = 48,
        DIFFERENTIAL_PRESSURE = 49,
        PLATFORM_ANGLE_OF_ATTACK = 50,
        PLATFORM_VERTICAL_SPEED = 51,
        PLATFORM_SIDESLIP_ANGLE = 52,
        AIRFIELD_BAROMETRIC_PRESSURE = 53,
        AIRFIELD_ELEVATION = 54,
        RELATIVE_HUMIDITY = 55,
        PLATFORM_GROUND_SPEED = 56,
        GROUND_RANGE = 57,
        PLATFORM_FUEL_REMAINING = 58,
        PLATFORM_CALL_SIGN = 59,
        WEAPON_LOAD = 60,
        WEAPON_FIRED = 61,
        LASER_PRF_CODE = 62,
        SENSOR_FIELD_OF_VIEW_NAME = 63,
        PLATFORM_MAGNETIC_HEADING = 64,
        UAS_LDS_VERSION_NUMBER = 65,
        ALTERNATE_PLATFORM_LATITUDE = 67,
        ALTERNATE_PLATFORM_LONGITUDE = 68,
        ALTERNATE_PLATFORM_ALTITUDE = 69,
        ALTERNATE_PLATFORM_NAME = 70,
        ALTERNATE_PLATFORM_HEADING = 71,
        EVENT_START_TIME_UTC = 72,
        RVT_LOCAL_DATA_SET = 73,
        VMTI_LOCAL_DATA_SET = 74,
        SENSOR_ELLIPSOID_HEIGHT = 75,
        ALTERNATE_PLATFORM_ELLIPSOID_HEIGHT = 76,
        OPERATIONAL_MODE = 77,
        FRAME_CENTER_HEIGHT_ABOVE_ELLIPSOID = 78,
        SENSOR_NORTH_VELOCITY = 79,
        SENSOR_EAST_VELOCITY = 80,
        IMAGE_HORIZON_PIXEL_PACK = 81,
        // The same alternating pattern as the offset corners, from 82 to 89, and for the same
        // reason.
        CORNER_LATITUDE_FULL_1 = 82,
        CORNER_LONGITUDE_FULL_1 = 83,
        CORNER_LATITUDE_FULL_2 = 84,
        CORNER_LONGITUDE_FULL_2 = 85,
        CORNER_LATITUDE_FULL_3 = 86,
        CORNER_LONGITUDE_FULL_3 = 87,
        CORNER_LATITUDE_FULL_4 = 88,
        CORNER_LONGITUDE_FULL_4 = 89,
        PLATFORM_PITCH_ANGLE_FULL = 90,
        PLATFORM_ROLL_ANGLE_FULL = 91,
        PLATFORM_ANGLE_OF_ATTACK_FULL = 92,
        PLATFORM_SIDESLIP_ANGLE_FULL = 93,
        // The highest tag. The clear that takes a tag names 94 as its limit too, so an item beyond
        // it means a change there.
        MIIS_CORE_IDENTIFIER = 94,
    };

    /// Latitudes and longitudes alternate. 0, which is no item, for a corner that does not exist.
    static unsigned int cornerTag(ItemEnum first, CornerPointEnum corner) {
        // For 82 and CORNER_POINT_4, whose value is 3, this gives 88. The test is needed because
        // the enumeration's unsigned type can carry other numbers: 4 would give 90, the full pitch
        // angle. PredatorMetadata adds the corner without doubling, as its latitudes stand side by
        // side, and cannot use 0 for no item, since 0 is its frame centre latitude.
        return corner <= CORNER_POINT_4 ? first + 2 * corner : 0;
    }
    // Reads the stored half and doubles it, undoing the setters' division: 50 gives 100 pixels, so
    // results are even.
    bool getGateSize(ItemEnum item, unsigned short& pixels) const;
    // Carrier appears in no parameter, so each call has to name it, while Nested is deduced from
    // the argument. The body must be visible wherever the template is instantiated.
    template <class Carrier, class Nested>
    bool getNested(ItemEnum item, Nested& nested) const;
    template <class Carrier, class Nested>
    bool setNested(ItemEnum item, const Nested& nested);
};

}  // namespace quarnel::misb
