/*
 * Holds the content of one remote video terminal set and turns it to and from a KLV local set.
 * Single items go by tag through the get and set of the base class. Items 11 to 13 may repeat, and
 * live in three lists of byte strings that belong to this class. These are read by index, as raw
 * bytes or parsed into a typed object. The base does not know the lists, so operations on the
 * whole object have to deal with both stores.
 */
#pragma once

#include <optional>

#include "quarnel/misb/MetadataSet.h"

namespace quarnel::misb {

class AreaOfInterestData;
class PointOfInterestData;

/// The local set that accompanies video sent to remote terminals (MISB ST 0806). Numbers are raw,
/// in the units of the standard.
class QUARNEL_API RemoteVideoTerminalData : public MetadataSet {
public:
    RemoteVideoTerminalData();

    // Writes 16 bytes through what is in fact a pointer, so the compiler does not check that the
    // caller's array is that long. Being static, it does not see a key given to an object by
    // setLocalSetKey.
    static void getDefaultLocalSetKey(unsigned char key[16]);
    using MetadataSet::getLocalSetKey;
    using MetadataSet::setLocalSetKey;

    /// Nested sets are added to those already held.
    bool update(const klv::LocalSet& set);
    bool encode(klv::LocalSet& set) const;
    // A copy has to carry the three lists along with the single items; handing over the base's
    // items alone would lose the nested sets.
    bool copy(RemoteVideoTerminalData& target) const;
    // Overrides the base's version so that a call through a MetadataSet reference also reaches the
    // lists, which the base cannot empty.
    void clear() override;

    /// As received, and not verified; `encode` always computes its own.
    bool getCRC32(unsigned int& value) const { return get(CRC32, value); }
    bool setCRC32(unsigned int value) { return set(CRC32, value); }

    bool getUserDefinedTimestamp(unsigned long long& value) const {
        return get(USER_DEFINED_TIMESTAMP, value);
    }
    bool setUserDefinedTimestamp(unsigned long long value) {
        return set(USER_DEFINED_TIMESTAMP, value);
    }

    // A raw number, whereas UASDatalinkMetadata gives its true airspeed as a double in metres a
    // second. Values must be converted before they pass from one class to the other.
    bool getPlatformTrueAirspeed(unsigned short& value) const {
        return get(PLATFORM_TRUE_AIRSPEED, value);
    }
    bool setPlatformTrueAirspeed(unsigned short value) {
        return set(PLATFORM_TRUE_AIRSPEED, value);
    }

    bool getPlatformIndicatedAirspeed(unsigned short& value) const {
        return get(PLATFORM_INDICATED_AIRSPEED, value);
    }
    bool setPlatformIndicatedAirspeed(unsigned short value) {
        return set(PLATFORM_INDICATED_AIRSPEED, value);
    }

    bool getTelemetryAccuracyIndicator(unsigned char& value) const {
        return get(TELEMETRY_ACCURACY_INDICATOR, value);
    }
    bool setTelemetryAccuracyIndicator(unsigned char value) {
        return set(TELEMETRY_ACCURACY_INDICATOR, value);
    }

    bool getFragCircleRadius(unsigned short& value) const { return get(FRAG_CIRCLE_RADIUS, value); }
    bool setFragCircleRadius(unsigned short value) { return set(FRAG_CIRCLE_RADIUS, value); }

    bool getFrameCode(unsigned int& value) const { return get(FRAME_CODE, value); }
    bool setFrameCode(unsigned int value) { return set(FRAME_CODE, value); }

    bool getUASLDSVersionNumber(unsigned char& value) const {
        return get(UAS_LDS_VERSION_NUMBER, value);
    }
    bool setUASLDSVersionNumber(unsigned char value) { return set(UAS_LDS_VERSION_NUMBER, value); }

    bool getVideoDatarate(unsigned int& value) const { return get(VIDEO_DATARATE, value); }
    bool setVideoDatarate(unsigned int value) { return set(VIDEO_DATARATE, value); }

    /// 1 to 127 bytes.
    bool getDigitalVideoFileFormat(std::string& value) const {
        return get(DIGITAL_VIDEO_FILE_FORMAT, value);
    }
    bool setDigitalVideoFileFormat(const std::string& value) {
        return set(DIGITAL_VIDEO_FILE_FORMAT, value);
    }

    // Zone, band with grid square, easting and northing make up one position but are four
    // independent items. Check the result of each getter before combining them.
    bool getAircraftMGRSZone(unsigned char& value) const { return get(AIRCRAFT_MGRS_ZONE, value); }
    bool setAircraftMGRSZone(unsigned char value) { return set(AIRCRAFT_MGRS_ZONE, value); }

    /// 1 to 3 bytes.
    bool getAircraftMGRSLatitudeBandAndGridSquare(std::string& value) const {
        return get(AIRCRAFT_MGRS_LATITUDE_BAND_AND_GRID_SQUARE, value);
    }
    bool setAircraftMGRSLatitudeBandAndGridSquare(const std::string& value) {
        return set(AIRCRAFT_MGRS_LATITUDE_BAND_AND_GRID_SQUARE, value);
    }

    /// Only the low 24 bits travel.
    bool getAircraftMGRSEasting(unsigned int& value) const {
        return get(AIRCRAFT_MGRS_EASTING, value);
    }
    // 16777215 is the largest value that arrives intact; 16777217 would arrive as 1.
    bool setAircraftMGRSEasting(unsigned int value) { return set(AIRCRAFT_MGRS_EASTING, value); }

    /// Only the low 24 bits travel.
    bool getAircraftMGRSNorthing(unsigned int& value) const {
        return get(AIRCRAFT_MGRS_NORTHING, value);
    }
    bool setAircraftMGRSNorthing(unsigned int value) { return set(AIRCRAFT_MGRS_NORTHING, value); }

    bool getFrameCenterMGRSZone(unsigned char& value) const {
        return get(FRAME_CENTER_MGRS_ZONE, value);
    }
    bool setFrameCenterMGRSZone(unsigned char value) { return set(FRAME_CENTER_MGRS_ZONE, value); }

    /// 1 to 3 bytes.
    bool getFrameCenterMGRSLatitudeBandAndGridSquare(std::string& value) const {
        return get(FRAME_CENTER_MGRS_LATITUDE_BAND_AND_GRID_SQUARE, value);
    }
    bool setFrameCenterMGRSLatitudeBandAndGridSquare(const std::string& value) {
        return set(FRAME_CENTER_MGRS_LATITUDE_BAND_AND_GRID_SQUARE, value);
    }

    /// Only the low 24 bits travel.
    bool getFrameCenterMGRSEasting(unsigned int& value) const {
        return get(FRAME_CENTER_MGRS_EASTING, value);
    }
    bool setFrameCenterMGRSEasting(unsigned int value) {
        return set(FRAME_CENTER_MGRS_EASTING, value);
    }

    /// Only the low 24 bits travel.
    bool getFrameCenterMGRSNorthing(unsigned int& value) const {
        return get(FRAME_CENTER_MGRS_NORTHING, value);
    }
    bool setFrameCenterMGRSNorthing(unsigned int value) {
        return set(FRAME_CENTER_MGRS_NORTHING, value);
    }

    // The nested sets, in the order received or inserted. A `Buffer` holds a value without its key.

    unsigned int getUserDefinedDataPackletCount() const { return count(USER_DEFINED_DATA); }
    bool getUserDefinedDataPacklet(Buffer& value, unsigned int index) const {
        return getEntry(USER_DEFINED_DATA, value, index);
    }
    bool getUserDefinedDataPacklet(klv::LocalSet& value, unsigned int index) const;
    bool insertUserDefinedDataPacklet(const Buffer& value) {
        return insert(USER_DEFINED_DATA, value);
    }
    bool insertUserDefinedDataPacklet(const klv::LocalSet& value);
    // Later packlets keep their order and move down by one: with four held, removing index 1 makes
    // the old index 2 the new 1. To remove several, go from the highest index to the lowest.
    bool removeUserDefinedDataPacklet(unsigned int index);

    unsigned int getPointOfInterestDataCount() const { return count(POINT_OF_INTEREST); }
    bool getPointOfInterestData(Buffer& value, unsigned int index) const {
        return getEntry(POINT_OF_INTEREST, value, index);
    }
    bool getPointOfInterestData(PointOfInterestData& value, unsigned int index) const;
    bool insertPointOfInterestData(const Buffer& value) { return insert(POINT_OF_INTEREST, value); }
    bool insertPointOfInterestData(const PointOfInterestData& value);

    unsigned int getAreaOfInterestDataCount() const { return count(AREA_OF_INTEREST); }
    bool getAreaOfInterestData(Buffer& value, unsigned int index) const {
        return getEntry(AREA_OF_INTEREST, value, index);
    }
    bool getAreaOfInterestData(AreaOfInterestData& value, unsigned int index) const;
    bool insertAreaOfInterestData(const Buffer& value) { return insert(AREA_OF_INTEREST, value); }
    bool insertAreaOfInterestData(const AreaOfInterestData& value);

private:
    struct Definition;

    // The values are the tags of the local set. The inline bodies above may use them early because
    // member bodies see the complete class, but the helpers below name ItemEnum in their
    // parameters and so must follow it.
    enum ItemEnum : unsigned int {
        CRC32 = 1,
        USER_DEFINED_TIMESTAMP = 2,
        PLATFORM_TRUE_AIRSPEED = 3,
        PLATFORM_INDICATED_AIRSPEED = 4,
        TELEMETRY_ACCURACY_INDICATOR = 5,
        FRAG_CIRCLE_RADIUS = 6,
        FRAME_CODE = 7,
        UAS_LDS_VERSION_NUMBER = 8,
        VIDEO_DATARATE = 9,
        DIGITAL_VIDEO_FILE_FORMAT = 10,
        // This and the next two must stay consecutive and in this order, as list() turns them into
        // array positions by subtraction.
        USER_DEFINED_DATA = 11,
        POINT_OF_INTEREST = 12,
        AREA_OF_INTEREST = 13,
        AIRCRAFT_MGRS_ZONE = 14,
        AIRCRAFT_MGRS_LATITUDE_BAND_AND_GRID_SQUARE = 15,
        AIRCRAFT_MGRS_EASTING = 16,
        AIRCRAFT_MGRS_NORTHING = 17,
        FRAME_CENTER_MGRS_ZONE = 18,
        FRAME_CENTER_MGRS_LATITUDE_BAND_AND_GRID_SQUARE = 19,
        FRAME_CENTER_MGRS_EASTING = 20,
        FRAME_CENTER_MGRS_NORTHING = 21,
    };

    using Entry = std::vector<std::uint8_t>;
    using List = std::vector<Entry>;

    // Maps tag 11 to position 0, 12 to 1 and 13 to 2. Nothing checks the tag: 14 would give
    // position 3, past the end of the array, so callers must pass one of the three repeatable
    // items.
    List& list(unsigned int tag) { return _lists[tag - USER_DEFINED_DATA]; }
    const List& list(unsigned int tag) const { return _lists[tag - USER_DEFINED_DATA]; }
    unsigned int count(ItemEnum item) const;
    // Hands out a copy, not a reference, and the optional lets a caller tell a missing entry from
    // one that has no bytes.
    std::optional<Entry> copyEntry(ItemEnum item, unsigned int index) const;
    bool getEntry(ItemEnum item, Buffer& value, unsigned int index) const;
    bool insert(ItemEnum item, Entry entry);
    bool insert(ItemEnum item, const Buffer& value);

    // One list for each of the tags 11 to 13. Another repeatable item would need a larger array
    // and a tag next to these.
    std::array<List, 3> _lists;
};

}  // namespace quarnel::misb
