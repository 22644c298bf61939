/*
 * Describes the local set of one area of interest, with corners, type and texts in one constexpr
 * table that the constructor hands to MetadataSet, and adds a checked read of the type.
 */
#include "quarnel/misb/AreaOfInterestData.h"

#include "core/src/misb/items/Format.h"

namespace quarnel::misb {

using namespace items;

// LABEL gives 16 as both limits, so its text has one fixed length.
struct AreaOfInterestData::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {NUMBER,                unsignedInteger(2)},
        {UPPER_LEFT_LATITUDE,   latitude(Reading::OutOfRange)},
        {UPPER_LEFT_LONGITUDE,  longitude(Reading::OutOfRange)},
        {LOWER_RIGHT_LATITUDE,  latitude(Reading::OutOfRange)},
        {LOWER_RIGHT_LONGITUDE, longitude(Reading::OutOfRange)},
        {TYPE,                  signedInteger(1).within(FRIENDLY, UNKNOWN)},
        {TEXT,                  text(1, 2048)},
        {SOURCE_ID,             text(1, 255)},
        {LABEL,                 text(16, 16)},
        {OPERATION_ID,          text(0, 127)},
    };
    // clang-format on

    static constexpr Format kFormat{
        .items = kItems,
        .localKey = makeKey("06 0E 2B 34 02 0B 01 01 0E 01 03 01 0D 00 00 00"),
    };
};

AreaOfInterestData::AreaOfInterestData() : MetadataSet(Definition::kFormat) {}

void AreaOfInterestData::getDefaultLocalSetKey(unsigned char key[16]) {
    copyKey(Definition::kFormat.localKey, key);
}

bool AreaOfInterestData::getType(AOITypeEnum& value) const {
    // Read into a local first, so value stays as it was when the type is absent or lies outside
    // FRIENDLY to UNKNOWN.
    AOITypeEnum type{};
    if (!get(TYPE, type) || type < FRIENDLY || type > UNKNOWN) return false;
    value = type;
    return true;
}

}  // namespace quarnel::misb
