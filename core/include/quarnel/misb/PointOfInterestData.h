/*
 * Holds one marked point as tagged items in the base class, which does the locking, the conversion
 * and the range checks. `update` and `encode` move the whole set from and to its KLV form, while
 * the getters and setters handle one item at a time. Latitude and longitude report a status of
 * three values, whereas the other items are simply there or not.
 */
#pragma once

#include "quarnel/misb/MetadataSet.h"

namespace quarnel::misb {

/// A marked point on the ground, as a remote video terminal set nests it (MISB ST 0806).
/// Coordinates are in degrees.
class QUARNEL_API PointOfInterestData : public MetadataSet {
public:
    // `measure` casts `items::Reading` to this type by number, so the order must match: 0 not set,
    // 1 valid, 2 out of range.
    enum StatusEnum { NOT_SET, VALID, OUT_OF_RANGE };

    // Counts on from 1, so HOSTILE is 2 and UNKNOWN is 4. `setType` passes the number on as the
    // item's value.
    enum POITypeEnum : int { FRIENDLY = 1, HOSTILE, TARGET, UNKNOWN };

    PointOfInterestData();

    static void getDefaultLocalSetKey(unsigned char key[16]);
    using MetadataSet::getLocalSetKey;
    using MetadataSet::setLocalSetKey;

    bool update(const klv::LocalSet& set) { return updateFrom(set); }
    bool encode(klv::LocalSet& set) const { return encodeInto(set); }
    bool copy(PointOfInterestData& target) const { return copyTo(target); }

    bool getNumber(unsigned short& value) const { return get(NUMBER, value); }
    bool setNumber(unsigned short value) { return set(NUMBER, value); }

    StatusEnum getLatitude(double& value) const { return measure<StatusEnum>(LATITUDE, value); }
    // Also true for a latitude out of range: the reserved code is then stored, and `getLatitude`
    // returns OUT_OF_RANGE.
    bool setLatitude(double value) { return set(LATITUDE, value); }

    StatusEnum getLongitude(double& value) const { return measure<StatusEnum>(LONGITUDE, value); }
    bool setLongitude(double value) { return set(LONGITUDE, value); }

    /// Metres, -900 to 19000.
    bool getAltitude(double& value) const { return get(ALTITUDE, value); }
    // Has no reserved code to fall back on, so 19001 is refused and the earlier altitude stays.
    bool setAltitude(double value) { return set(ALTITUDE, value); }

    /// False also when a type without a name was received.
    bool getType(POITypeEnum& value) const;
    bool setType(POITypeEnum value) { return set(TYPE, value); }

    /// 1 to 2048 bytes.
    bool getText(std::string& value) const { return get(TEXT, value); }
    bool setText(const std::string& value) { return set(TEXT, value); }

    /// 1 to 127 bytes.
    bool getSourceIcon(std::string& value) const { return get(SOURCE_ICON, value); }
    bool setSourceIcon(const std::string& value) { return set(SOURCE_ICON, value); }

    /// 1 to 255 bytes.
    bool getSourceID(std::string& value) const { return get(SOURCE_ID, value); }
    bool setSourceID(const std::string& value) { return set(SOURCE_ID, value); }

    /// Exactly 16 bytes.
    bool getLabel(std::string& value) const { return get(LABEL, value); }
    bool setLabel(const std::string& value) { return set(LABEL, value); }

    /// Up to 127 bytes.
    bool getOperationID(std::string& value) const { return get(OPERATION_ID, value); }
    bool setOperationID(const std::string& value) { return set(OPERATION_ID, value); }

private:
    struct Definition;

    // Wire tags; `has` and the stored items are looked up by these numbers.
    enum ItemEnum : unsigned int {
        NUMBER = 1,
        LATITUDE = 2,
        LONGITUDE = 3,
        ALTITUDE = 4,
        TYPE = 5,
        TEXT = 6,
        SOURCE_ICON = 7,
        SOURCE_ID = 8,
        LABEL = 9,
        OPERATION_ID = 10,
    };
};

}  // namespace quarnel::misb
