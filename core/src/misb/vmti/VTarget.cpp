/*
 * Describes one target as a pack. The table gives the encoding of the items; simple values live in
 * _values, structured ones in member objects that Definition::members pairs with their tags.
 * update, encode and copy pass both places on together, so a change to the items has to keep table
 * and pairs in step. getOffset and setOffset turn the integer codes of the offset items into
 * degrees and back.
 */
#include "quarnel/misb/vmti/VTarget.h"

#include "core/src/misb/vmti/Members.h"
#include "core/src/misb/vmti/PackItems.h"

namespace quarnel::misb {

using namespace items;

struct VTarget::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {TARGET_ID_NUMBER,              objectIdentifier()},
        {CENTROID_PIXEL_NUMBER,         kPixelNumber},
        {TOP_LEFT_PIXEL_NUMBER,         kPixelNumber},
        {BOTTOM_RIGHT_PIXEL_NUMBER,     kPixelNumber},
        {PRIORITY,                      unsignedInteger(1)},
        {CONFIDENCE,                    unsignedInteger(1)},
        {HISTORY,                       compactInteger(2)},
        {PERCENTAGE_OF_PIXELS,          kPercentage},
        {COLOR,                         kColor},
        {INTENSITY,                     kUpTo24Bits},
        {LATITUDE_OFFSET,               kOffset},
        {LONGITUDE_OFFSET,              kOffset},
        {ELEVATION,                     kElevation},
        {TOP_LEFT_LATITUDE_OFFSET,      kOffset},
        {TOP_LEFT_LONGITUDE_OFFSET,     kOffset},
        {BOTTOM_RIGHT_LATITUDE_OFFSET,  kOffset},
        {BOTTOM_RIGHT_LONGITUDE_OFFSET, kOffset},
        {LOCATION,                      structured()},
        {BOUNDARY,                      structured()},
        {CENTROID_PIXEL_ROW,            compactInteger(4)},
        {CENTROID_PIXEL_COLUMN,         compactInteger(4)},
        {WAMI_FPA_INDEX,                structured()},
        {VMASK,                         structured()},
        {VOBJECT,                       structured()},
        {VFEATURE,                      structured()},
        {VTRACKER,                      structured()},
        {VCHIP,                         structured()},
    };
    // clang-format on

    static constexpr Format kFormat{
        .items = kItems,
        .localKey = std::to_array(PACK_KEY),
    };
    // Worked out at compile time from this class's tags, for the TargetPack base that VTrackItem
    // has too.
    static constexpr Tags kTags = sharedTags<VTarget, Tags>();

    // Takes auto& so that one list of pairs serves the const object in encode and the mutable one
    // in update. The tags here are the ones marked structured() in the table.
    static auto members(auto& pack) {
        return std::tuple(Member{LOCATION, pack._location}, Member{BOUNDARY, pack._boundary},
                          Member{WAMI_FPA_INDEX, pack._arrayIndex}, Member{VMASK, pack._mask},
                          Member{VOBJECT, pack._object}, Member{VFEATURE, pack._feature},
                          Member{VTRACKER, pack._tracker}, Member{VCHIP, pack._chip});
    }
};

VTarget::VTarget() : TargetPack(Definition::kFormat, Definition::kTags) {}

void VTarget::getDefaultPackKey(unsigned char key[16]) {
    std::ranges::copy(PACK_KEY, key);
}

bool VTarget::update(const klv::FixedLengthPack& pack) {
    const Lock lock(_mutex);
    // The key is compared first, so a pack with a foreign key leaves the values as they were.
    return pack.getKey() == _localKey &&
           readPack(_values, Definition::members(*this), pack.getBytes());
}

bool VTarget::encode(klv::FixedLengthPack& pack) const {
    const Lock lock(_mutex);
    const auto value = writePack(_values, Definition::members(*this));
    return value && pack.set(_localKey, *value);
}

bool VTarget::copy(VTarget& target) const {
    return copyTo(target, [&] {
        copyMembers(_values, Definition::members(*this), Definition::members(target));
    });
}

// Writes degrees only for VALID. A code that decodeOffset has no number for gives ERROR_INDICATOR,
// which a caller can tell from an item that is NOT_SET.
VTarget::StatusEnum VTarget::getOffset(LocalDataSetTagEnum tag, double& degrees) const {
    std::uint32_t code = 0;
    if (!get(tag, code)) return NOT_SET;
    const auto offset = decodeOffset(code);
    if (!offset) return ERROR_INDICATOR;
    degrees = *offset;
    return VALID;
}

bool VTarget::setOffset(LocalDataSetTagEnum tag, double degrees) {
    // Degrees without a code are refused before set is called, so the item keeps its earlier
    // value.
    const auto code = encodeOffset(degrees);
    return code && set(tag, *code);
}

}  // namespace quarnel::misb
