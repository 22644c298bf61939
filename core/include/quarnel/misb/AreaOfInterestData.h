/*
 * Holds one marked area as items in the inherited MetadataSet, reached through typed accessors,
 * and converts it to and from a local set. Coordinates are read through measure, which gives a
 * three-way status, whereas the other item getters return a bool. The area is given by two
 * opposite corners, upper left and lower right.
 */
#pragma once

#include "quarnel/misb/MetadataSet.h"

namespace quarnel::misb {

/// A marked rectangle on the ground, as a remote video terminal set nests it (MISB ST 0806).
/// Coordinates are in degrees.
class QUARNEL_API AreaOfInterestData : public MetadataSet {
public:
    // Compare the result with VALID: used as a condition, NOT_SET is 0 and so false, but
    // OUT_OF_RANGE is 2 and counts as true just as VALID does.
    enum StatusEnum { NOT_SET, VALID, OUT_OF_RANGE };

    enum AOITypeEnum : int { FRIENDLY = 1, HOSTILE, RECONNAISSANCE, UNKNOWN };

    AreaOfInterestData();

    static void getDefaultLocalSetKey(unsigned char key[16]);
    using MetadataSet::getLocalSetKey;
    using MetadataSet::setLocalSetKey;

    bool update(const klv::LocalSet& set) { return updateFrom(set); }
    bool encode(klv::LocalSet& set) const { return encodeInto(set); }
    bool copy(AreaOfInterestData& target) const { return copyTo(target); }

    bool getNumber(unsigned short& value) const { return get(NUMBER, value); }
    bool setNumber(unsigned short value) { return set(NUMBER, value); }

    // The template argument makes the inherited measure return this class's own enum.
    StatusEnum getUpperLeftLatitude(double& value) const {
        return measure<StatusEnum>(UPPER_LEFT_LATITUDE, value);
    }
    bool setUpperLeftLatitude(double value) { return set(UPPER_LEFT_LATITUDE, value); }

    StatusEnum getUpperLeftLongitude(double& value) const {
        return measure<StatusEnum>(UPPER_LEFT_LONGITUDE, value);
    }
    bool setUpperLeftLongitude(double value) { return set(UPPER_LEFT_LONGITUDE, value); }

    StatusEnum getLowerRightLatitude(double& value) const {
        return measure<StatusEnum>(LOWER_RIGHT_LATITUDE, value);
    }
    bool setLowerRightLatitude(double value) { return set(LOWER_RIGHT_LATITUDE, value); }

    StatusEnum getLowerRightLongitude(double& value) const {
        return measure<StatusEnum>(LOWER_RIGHT_LONGITUDE, value);
    }
    bool setLowerRightLongitude(double value) { return set(LOWER_RIGHT_LONGITUDE, value); }

    /// False also when a type without a name was received.
    bool getType(AOITypeEnum& value) const;
    bool setType(AOITypeEnum value) { return set(TYPE, value); }

    /// 1 to 2048 bytes.
    bool getText(std::string& value) const { return get(TEXT, value); }
    // The limit counts bytes, not characters: 1025 UTF-8 letters of two bytes each make 2050 and
    // are too long.
    bool setText(const std::string& value) { return set(TEXT, value); }

    /// 1 to 255 bytes.
    bool getSourceID(std::string& value) const { return get(SOURCE_ID, value); }
    bool setSourceID(const std::string& value) { return set(SOURCE_ID, value); }

    /// Exactly 16 bytes.
    bool getLabel(std::string& value) const { return get(LABEL, value); }
    // The string holds raw bytes. Construct it with an explicit length of 16, since construction
    // from a char pointer alone stops at the first zero byte.
    bool setLabel(const std::string& value) { return set(LABEL, value); }

    /// Up to 127 bytes.
    bool getOperationID(std::string& value) const { return get(OPERATION_ID, value); }
    bool setOperationID(const std::string& value) { return set(OPERATION_ID, value); }

private:
    struct Definition;

    enum ItemEnum : unsigned int {
        NUMBER = 1,
        UPPER_LEFT_LATITUDE = 2,
        UPPER_LEFT_LONGITUDE = 3,
        LOWER_RIGHT_LATITUDE = 4,
        LOWER_RIGHT_LONGITUDE = 5,
        TYPE = 6,
        TEXT = 7,
        SOURCE_ID = 8,
        LABEL = 9,
        OPERATION_ID = 10,
    };
};

}  // namespace quarnel::misb
