/*
 * Describes a local set of quality ratings and their times as one constexpr table, which the
 * constructor passes to MetadataSet with the set's key.
 */
#include "quarnel/misb/IQSet.h"

#include "core/src/misb/items/Format.h"

namespace quarnel::misb {

using namespace items;

// The within limits matter because one byte could hold up to 255, while the two video ratings end
// at 14 and 100.
struct IQSet::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {MOST_RECENT_FRAME_TIME, unsignedInteger(8)},
        {VIDEO_INTERPRETABILITY, unsignedInteger(1).within(0, 14)},
        {VIDEO_QUALITY,          unsignedInteger(1).within(0, 100)},
        {IQ_METHOD_ID,           unsignedInteger(1)},
        {RATING_DURATION,        unsignedInteger(2)},
        {CREATION_TIME,          unsignedInteger(8)},
    };
    // clang-format on

    static constexpr Format kFormat{
        .items = kItems,
        .localKey = makeKey("06 0E 2B 34 02 03 01 01 0E 01 03 03 1C 00 00 00"),
        .update = Format::Update::Replaces,
    };
};

IQSet::IQSet() : MetadataSet(Definition::kFormat) {}

void IQSet::getDefaultLocalSetKey(unsigned char key[16]) {
    copyKey(Definition::kFormat.localKey, key);
}

}  // namespace quarnel::misb
