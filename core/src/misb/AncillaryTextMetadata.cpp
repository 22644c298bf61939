/*
 * Describes one metadata set as constant tables and leaves the work on them to the shared base
 * class. The constructor passes the format to that base, and two static functions hand out the
 * set's keys without needing an instance.
 */
#include "quarnel/misb/AncillaryTextMetadata.h"

#include "core/src/misb/items/Format.h"

namespace quarnel::misb {

using namespace items;

// Each entry ties an item's tag to its value type and its 16-byte key. As a static constant, the
// format outlives every set built from it.
struct AncillaryTextMetadata::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {AUTHOR,                shortText(),
         makeKey("06 0E 2B 34 01 01 01 01 0E 01 01 04 02 00 00 00")},
        {POSIX_MICROSECONDS,    unsignedInteger(8),
         makeKey("06 0E 2B 34 01 01 01 03 07 02 01 01 01 05 00 00")},
        {MESSAGE_BODY,          shortText(),
         makeKey("06 0E 2B 34 01 01 01 01 0E 01 01 04 04 00 00 00")},
        {CHAT_ROOM_NAME,        shortText(),
         makeKey("06 0E 2B 34 01 01 01 01 0E 01 01 04 01 00 00 00")},
        {MESSAGE_CREATION_TIME, unsignedInteger(8),
         makeKey("06 0E 2B 34 01 01 01 01 0E 01 01 03 20 00 00 00")},
    };
    // clang-format on

    static constexpr Format kFormat{
        .items = kItems,
        .localKey = makeKey("06 0E 2B 34 02 03 01 01 0E 01 03 05 02 00 00 00"),
        .universalKey = makeKey("06 0E 2B 34 02 01 01 01 0E 01 03 05 01 00 00 00"),
    };
};

AncillaryTextMetadata::AncillaryTextMetadata() : MetadataSet(Definition::kFormat) {}

// The array parameter is really a pointer, so the caller must make sure that 16 bytes are
// available.
void AncillaryTextMetadata::getDefaultLocalSetKey(unsigned char key[16]) {
    copyKey(Definition::kFormat.localKey, key);
}

void AncillaryTextMetadata::getDefaultUniversalSetKey(unsigned char key[16]) {
    copyKey(Definition::kFormat.universalKey, key);
}

}  // namespace quarnel::misb
