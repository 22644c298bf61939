/*
 * Turns target packs and track item packs into bytes and back. Both kinds supply an item table and
 * a tuple tying structured tags to fields, and the templates readPack and writePack do the work
 * for either of them. Plain values live in _values and structured ones in the fields of the pack.
 * The shared base class finds its items through a table of tags given to it at construction, since
 * the two kinds number their items independently. Update and encode run under _mutex, and the
 * templates rely on that.
 */
#include <cmath>

#include "core/src/misb/vmti/Members.h"
#include "quarnel/misb/vmti/VTarget.h"
#include "quarnel/misb/vmti/VTrackItem.h"

namespace quarnel::misb {

using namespace items;

namespace {

// A pack is its identifier, which has no tag, and then items with one-byte tags and BER lengths.
constexpr unsigned int kIdentifier = 0;
// The largest number of 24 bits, 16,777,215. Reading and writing apply the same limit, so a pack
// written here is not turned down by readPack for its identifier.
constexpr std::uint32_t kLargestIdentifier = 0xFFFFFF;

// An offset is a sign and a magnitude. The sign alone stands for no value.
constexpr Coding kOffset = compactInteger(3);
// The top bit of the three-byte code, which leaves 23 bits for the magnitude.
constexpr std::uint32_t kOffsetSign = 0x800000;
// The scale maps 19.2 to 8,388,607, or 0x7FFFFF, so the largest magnitude fills the 23 bits and
// does not touch the sign.
constexpr Coding kOffsetMagnitude =
    unsignedLinear(3, {0, 19.2}, 436906.6145833333, 2.288818632223443e-6);

// Spreads the 19,900 between the limits over the codes 0 to 65,535: 0 stands for -900, 65,535 for
// 19,000, and one step is about 0.304.
constexpr Coding kElevation =
    compact(unsignedLinear(2, {-900, 19000}, 3.29321608040201, 0.30365453574425877));

// Reads the identifier and then item after item until the bytes run out. The bytes 05 04 01 1B
// give identifier 5 and an item with tag 4 and the single byte 1B. The old values are cleared
// first, and on failure those read so far remain, so a caller that gets false must not expect the
// former content.
template <class Members>
bool readPack(Values& values, const Members& members, ByteSpan value) {
    // A tag and a length of zero. A single byte left at the end is therefore ignored and does not
    // make the pack fail.
    constexpr std::size_t kShortestItem = 2;
    values.clear();
    bytes::ByteReader reader(value);
    const std::uint32_t identifier = klv::readOid(reader);
    if (!reader.ok() || identifier > kLargestIdentifier) return false;
    values.set(kIdentifier, identifier);

    while (reader.remaining() >= kShortestItem) {
        const unsigned int tag = reader.u8();
        const ByteSpan wire = reader.bytes(klv::readBerLength(reader));
        // Unknown tags are stepped over, though their bytes must still fit. Tag 0 counts as
        // unknown too, or an item with that tag could overwrite the identifier.
        const bool isKnown = tag != kIdentifier && values.format().items.find(tag);
        if (!reader.ok() || (isKnown && !readItem(values, members, tag, wire))) return false;
    }
    return true;
}

/// An empty boundary is left out; any other item that is present is written even without bytes.
template <class Members>
bool isLeftOut(const Values& values, const Members& members, unsigned int tag) {
    // The type test singles out the boundary at compile time. For a tag that has no member the
    // visit gives no result, which counts as not empty, so plain items are written.
    const auto isEmptyBoundary = []<class T>(const T& member) {
        if constexpr (std::is_same_v<T, std::list<Location>>) return member.empty();
        return false;
    };
    return !values.has(tag) || visitMember(members, tag, isEmptyBoundary).value_or(false);
}

// Writes the identifier bare and then the present items in the order of the format's table, each
// as tag, length and bytes. A missing or too large identifier, or one item that cannot be written,
// gives no pack at all rather than a partial one.
template <class Members>
std::optional<Bytes> writePack(const Values& values, const Members& members) {
    if (!values.has(kIdentifier) || values.code(kIdentifier) > kLargestIdentifier)
        return std::nullopt;
    Bytes value;
    values.write(kIdentifier, value);
    for (const Item& item : values.format().items) {
        if (item.tag == kIdentifier || isLeftOut(values, members, item.tag)) continue;
        const auto wire = writeItem(values, members, item.tag);
        if (!wire) return std::nullopt;
        // The cast keeps eight bits, so no item table used here may hold a tag above 255.
        value.push_back(static_cast<std::uint8_t>(item.tag));
        klv::appendBerLength(value, static_cast<std::uint32_t>(wire->size()));
        bytes::ByteWriter(value).bytes(*wire);
    }
    return value;
}

/// The tags of the items that both packs have, and name alike.
template <class Pack, class Tags>
constexpr Tags sharedTags() {
    // The names are looked up in the pack type, so the same item may have different numbers in the
    // two packs. Designated initializers must follow the order in which Tags declares its fields,
    // and a new entry needs a tag of that name in both packs.
    return {
        .identifier = Pack::TARGET_ID_NUMBER,
        .centroid = Pack::CENTROID_PIXEL_NUMBER,
        .topLeft = Pack::TOP_LEFT_PIXEL_NUMBER,
        .bottomRight = Pack::BOTTOM_RIGHT_PIXEL_NUMBER,
        .row = Pack::CENTROID_PIXEL_ROW,
        .column = Pack::CENTROID_PIXEL_COLUMN,
        .priority = Pack::PRIORITY,
        .confidence = Pack::CONFIDENCE,
        .history = Pack::HISTORY,
        .percentage = Pack::PERCENTAGE_OF_PIXELS,
        .color = Pack::COLOR,
        .intensity = Pack::INTENSITY,
        .location = Pack::LOCATION,
        .boundary = Pack::BOUNDARY,
        .arrayIndex = Pack::WAMI_FPA_INDEX,
        .mask = Pack::VMASK,
        .object = Pack::VOBJECT,
        .feature = Pack::VFEATURE,
        .chip = Pack::VCHIP,
    };
}

}  // namespace

// Goes through _tags rather than a fixed tag, which lets one method serve both kinds of pack. The
// index holds the row first.
bool TargetPack::getWAMIFPAIndex(unsigned char& row, unsigned char& column) const {
    ArrayIndex index;
    if (!getMember(_tags.arrayIndex, _arrayIndex, index)) return false;
    row = index[0];
    column = index[1];
    return true;
}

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
        .localKey = makeKey("06 0E 2B 34 02 05 01 01 0E 01 03 03 07 00 00 00"),
    };
    static constexpr Tags kTags = sharedTags<VTarget, Tags>();

    // A structured item in the table above needs an entry here to be tied to its field. Update
    // passes a mutable pack and encode a const one, hence auto&.
    static auto members(auto& pack) {
        return std::tuple(Member{LOCATION, pack._location}, Member{BOUNDARY, pack._boundary},
                          Member{WAMI_FPA_INDEX, pack._arrayIndex}, Member{VMASK, pack._mask},
                          Member{VOBJECT, pack._object}, Member{VFEATURE, pack._feature},
                          Member{VTRACKER, pack._tracker}, Member{VCHIP, pack._chip});
    }
};

VTarget::VTarget() : TargetPack(Definition::kFormat, Definition::kTags) {}

void VTarget::getDefaultPackKey(unsigned char key[16]) {
    copyKey(Definition::kFormat.localKey, key);
}

// A foreign key is refused before anything is touched, so the old content stays. Once the key
// matches, readPack clears it, even if the value then turns out to be ill-formed.
bool VTarget::update(const klv::FixedLengthPack& pack) {
    const Lock lock(_mutex);
    return pack.getKey() == _localKey &&
           readPack(_values, Definition::members(*this), pack.getBytes());
}

// The pack is set only after the whole value has been built, so a target that cannot be written
// leaves the argument as it was.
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

// Tells apart a missing item, the sign alone and a real offset, and writes degrees only for the
// last. The code 0xC00000 is the sign with magnitude 0x400000, which gives about -9.6.
VTarget::StatusEnum VTarget::getOffset(LocalDataSetTagEnum tag, double& degrees) const {
    std::uint32_t code = 0;
    if (!get(tag, code)) return NOT_SET;
    if (code == kOffsetSign) return ERROR_INDICATOR;
    kOffsetMagnitude.decode(code & ~kOffsetSign, degrees);
    if (code & kOffsetSign) degrees = -degrees;
    return VALID;
}

// Stores the sign apart from the magnitude: negative degrees with magnitude 0x400000 become
// 0xC00000. If the magnitude cannot be coded, the item keeps its former value.
bool VTarget::setOffset(LocalDataSetTagEnum tag, double degrees) {
    const auto magnitude = kOffsetMagnitude.encode(std::abs(degrees));
    if (!magnitude) return false;
    // A tiny negative offset such as -0.000001 has magnitude 0. With the sign it would become
    // 0x800000, which getOffset reports as an error, so it is stored as plain 0.
    const bool isNegative = degrees < 0 && *magnitude > 0;
    return set(tag, isNegative ? *magnitude | kOffsetSign : *magnitude);
}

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
        .localKey = makeKey("06 0E 2B 34 02 05 01 01 0E 01 03 03 20 00 00 00"),
    };
    static constexpr Tags kTags = sharedTags<VTrackItem, Tags>();

    // Unlike a target, a track item has fields for velocity and acceleration and none for a
    // tracker.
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
    copyKey(Definition::kFormat.localKey, key);
}

// The key is compared first here as well, so only a pack of the right kind can replace the
// content.
bool VTrackItem::update(const klv::FixedLengthPack& pack) {
    const Lock lock(_mutex);
    return pack.getKey() == _localKey &&
           readPack(_values, Definition::members(*this), pack.getBytes());
}

bool VTrackItem::encode(klv::FixedLengthPack& pack) const {
    const Lock lock(_mutex);
    const auto value = writePack(_values, Definition::members(*this));
    return value && pack.set(_localKey, *value);
}

bool VTrackItem::copy(VTrackItem& target) const {
    return copyTo(target, [&] {
        copyMembers(_values, Definition::members(*this), Definition::members(target));
    });
}

}  // namespace quarnel::misb
