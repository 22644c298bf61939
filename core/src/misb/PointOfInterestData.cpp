/*
 * Describes the local set of one point of interest, with its position, type and texts, as a
 * constexpr table that the constructor gives to MetadataSet, and reads the type back with a range
 * check.
 */
#include "quarnel/misb/PointOfInterestData.h"

#include "core/src/misb/items/Format.h"

namespace quarnel::misb {

using namespace items;

struct PointOfInterestData::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {NUMBER,       unsignedInteger(2)},
        {LATITUDE,     latitude(Reading::OutOfRange)},
        {LONGITUDE,    longitude(Reading::OutOfRange)},
        {ALTITUDE,     altitude()},
        {TYPE,         signedInteger(1).within(FRIENDLY, UNKNOWN)},
        {TEXT,         text(1, 2048)},
        {SOURCE_ICON,  text(1, 127)},
        {SOURCE_ID,    text(1, 255)},
        {LABEL,        text(16, 16)},
        {OPERATION_ID, text(0, 127)},
    };
    // clang-format on

    static constexpr Format kFormat{
        .items = kItems,
        .localKey = makeKey("06 0E 2B 34 02 0B 01 01 0E 01 03 01 0C 00 00 00"),
    };
};

PointOfInterestData::PointOfInterestData() : MetadataSet(Definition::kFormat) {}

void PointOfInterestData::getDefaultLocalSetKey(unsigned char key[16]) {
    copyKey(Definition::kFormat.localKey, key);
}

bool PointOfInterestData::getType(POITypeEnum& value) const {
    POITypeEnum type{};
    // type is a local, so the caller's value changes only after both the presence and the range
    // check have passed.
    if (!get(TYPE, type) || type < FRIENDLY || type > UNKNOWN) return false;
    value = type;
    return true;
}

}  // namespace quarnel::misb
