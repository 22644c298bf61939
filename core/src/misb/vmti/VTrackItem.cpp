/*
 * Reads and writes a pack of items about one target, with a timestamp, frame details and motion
 * beside the place and look of the target. The format tells the shared helpers how an item is
 * coded; _values takes the simple items and the member objects take the structured ones. update
 * fills both from a pack's bytes and encode builds bytes from both, under the object's lock.
 */
#include "quarnel/misb/vmti/VTrackItem.h"

#include "core/src/misb/vmti/Members.h"
#include "core/src/misb/vmti/PackItems.h"

namespace quarnel::misb {

using namespace items;

struct VTrackItem::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {TARGET_ID_NUMBER,          objectIdentifier()},
        {TIMESTAMP,                 kTime},
        {CENTROID_PIXEL_NUMBER,     kPixelNumber},
        {CENTROID_PIXEL_ROW,        compactInteger(4)},
        {CENTROID_PIXEL_COLUMN,     compactInteger(4)},
        {TOP_LEFT_PIXEL_NUMBER,     kPixelNumber},
        {BOTTOM_RIGHT_PIXEL_NUMBER, kPixelNumber},
        {PRIORITY,                  unsignedInteger(1)},
        {CONFIDENCE,                unsignedInteger(1)},
        {HISTORY,                   compactInteger(2)},
        {PERCENTAGE_OF_PIXELS,      kPercentage},
        {COLOR,                     kColor},
        {INTENSITY,                 kUpTo24Bits},
        {LOCATION,                  structured()},
        {BOUNDARY,                  structured()},
        {VELOCITY,                  structured()},
        {ACCELERATION,              structured()},
        {WAMI_FPA_INDEX,            structured()},
        {VIDEO_FRAME_NUMBER,        kUpTo24Bits},
        {VIDEO_ESSENCE,             text()},
        {FRAME_WIDTH,               kFrameExtent},
        {FRAME_HEIGHT,              kFrameExtent},
        {HORIZONTAL_FOV,            kFieldOfView},
        {VERTICAL_FOV,              kFieldOfView},
        {VMASK,                     structured()},
        {VOBJECT,                   structured()},
        {VFEATURE,                  structured()},
        {VCHIP,                     structured()},
    };
    // clang-format on

    static constexpr Format kFormat{
        .items = kItems,
        .localKey = std::to_array(PACK_KEY),
    };
    // Being constexpr, this and the format are ready even if an object is constructed during
    // static initialization.
    static constexpr Tags kTags = sharedTags<VTrackItem, Tags>();

    // Has one pair for each structured() item of the table, nine in all. An item added there as
    // structured needs its member here too, or readPack and writePack are given no object for it.
    static auto members(auto& pack) {
        return std::tuple(Member{LOCATION, pack._location}, Member{BOUNDARY, pack._boundary},
                          Member{VELOCITY, pack._velocity},
                          Member{ACCELERATION, pack._acceleration},
                          Member{WAMI_FPA_INDEX, pack._arrayIndex}, Member{VMASK, pack._mask},
                          Member{VOBJECT, pack._object}, Member{VFEATURE, pack._feature},
                          Member{VCHIP, pack._chip});
    }
};

VTrackItem::VTrackItem() : TargetPack(Definition::kFormat, Definition::kTags) {}

void VTrackItem::getDefaultPackKey(unsigned char key[16]) {
    std::ranges::copy(PACK_KEY, key);
}

bool VTrackItem::update(const klv::FixedLengthPack& pack) {
    const Lock lock(_mutex);
    // A pack with another key is refused before its bytes are read, so the present contents stay.
    return pack.getKey() == _localKey &&
           readPack(_values, Definition::members(*this), pack.getBytes());
}

bool VTrackItem::encode(klv::FixedLengthPack& pack) const {
    const Lock lock(_mutex);
    const auto value = writePack(_values, Definition::members(*this));
    // Without a value from writePack the pack is not touched and the result is false.
    return value && pack.set(_localKey, *value);
}

bool VTrackItem::copy(VTrackItem& target) const {
    // One function builds both tuples, so source and target entries have the same tags in the same
    // order.
    return copyTo(target, [&] {
        copyMembers(_values, Definition::members(*this), Definition::members(target));
    });
}

}  // namespace quarnel::misb
