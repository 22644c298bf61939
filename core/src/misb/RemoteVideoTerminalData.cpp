/*
 * Keeps remote video terminal metadata and translates it to and from a KLV local set.
 * Single-valued items follow the table in Definition and live in _values, while the three
 * repeatable kinds are kept as encoded bytes in _lists, in order of arrival. Nested points and
 * areas of interest are encoded before insertion and decoded only when asked for. The list getters
 * work on a copy taken under _mutex, so the decoding itself needs no lock.
 */
#include "quarnel/misb/RemoteVideoTerminalData.h"

#include "core/src/misb/items/Format.h"
#include "quarnel/misb/AreaOfInterestData.h"
#include "quarnel/misb/PointOfInterestData.h"

namespace quarnel::misb {

using namespace items;

namespace {

constexpr klv::Key kUserDefinedKey = makeKey("06 0E 2B 34 02 0B 01 01 0E 01 03 01 0F 00 00 00");

}  // namespace

// The table leaves out the repeatable tags, which a single-valued field could not hold. The
// checksum entry names the CRC32 item, its four bytes and the function that computes it.
struct RemoteVideoTerminalData::Definition {
    // Both ends are included. The test holds only while the repeatable tags form one unbroken run,
    // so a new tag placed between them would be treated as a list.
    static bool isList(unsigned int tag) {
        return tag >= USER_DEFINED_DATA && tag <= AREA_OF_INTEREST;
    }

    // clang-format off
    static constexpr Item kItems[] = {
        {CRC32,                                           unsignedInteger(4)},
        {USER_DEFINED_TIMESTAMP,                          unsignedInteger(8)},
        {PLATFORM_TRUE_AIRSPEED,                          unsignedInteger(2)},
        {PLATFORM_INDICATED_AIRSPEED,                     unsignedInteger(2)},
        {TELEMETRY_ACCURACY_INDICATOR,                    unsignedInteger(1)},
        {FRAG_CIRCLE_RADIUS,                              unsignedInteger(2)},
        {FRAME_CODE,                                      unsignedInteger(4)},
        {UAS_LDS_VERSION_NUMBER,                          unsignedInteger(1)},
        {VIDEO_DATARATE,                                  unsignedInteger(4)},
        {DIGITAL_VIDEO_FILE_FORMAT,                       text(1, 127)},
        {AIRCRAFT_MGRS_ZONE,                              unsignedInteger(1)},
        {AIRCRAFT_MGRS_LATITUDE_BAND_AND_GRID_SQUARE,     text(1, 3)},
        {AIRCRAFT_MGRS_EASTING,                           unsignedInteger(3)},
        {AIRCRAFT_MGRS_NORTHING,                          unsignedInteger(3)},
        {FRAME_CENTER_MGRS_ZONE,                          unsignedInteger(1)},
        {FRAME_CENTER_MGRS_LATITUDE_BAND_AND_GRID_SQUARE, text(1, 3)},
        {FRAME_CENTER_MGRS_EASTING,                       unsignedInteger(3)},
        {FRAME_CENTER_MGRS_NORTHING,                      unsignedInteger(3)},
    };
    // clang-format on

    static constexpr Format kFormat{
        .items = kItems,
        .localKey = makeKey("06 0E 2B 34 02 0B 01 01 0E 01 03 01 02 00 00 00"),
        .checksum = {CRC32, 4, crc32},
    };
};

RemoteVideoTerminalData::RemoteVideoTerminalData() : MetadataSet(Definition::kFormat) {}

void RemoteVideoTerminalData::getDefaultLocalSetKey(unsigned char key[16]) {
    copyKey(Definition::kFormat.localKey, key);
}

bool RemoteVideoTerminalData::update(const klv::LocalSet& set) {
    const Lock lock(_mutex);
    if (!read(set)) return false;
    set.forEachItem([this](unsigned int tag, ByteSpan value) {
        // Every non-empty occurrence is appended, so three items under one tag give three entries.
        // Empty items are skipped.
        if (Definition::isList(tag) && !value.empty()) list(tag).push_back(codecs::toBytes(value));
    });
    return true;
}

// The timestamp's tag starts the loop and so comes first, and the checksum is appended last
// because it is computed over what precedes it. Adding an item after it would make it wrong.
bool RemoteVideoTerminalData::encode(klv::LocalSet& set) const {
    const Lock lock(_mutex);
    // A refused key ends the call before any item has been written.
    if (!set.set(_localKey)) return false;
    for (unsigned int tag = USER_DEFINED_TIMESTAMP; tag <= FRAME_CENTER_MGRS_NORTHING; ++tag) {
        if (Definition::isList(tag)) {
            // Each entry becomes an item of its own under the same tag, so the order of insertion
            // survives a round trip.
            for (const Entry& entry : list(tag)) set.add(tag, entry);
        } else {
            _values.write(tag, set);
        }
    }
    return Definition::kFormat.checksum.appendTo(set);
}

// The lists belong to this class and not to the shared field store, so they are handed to copyTo
// as an extra step.
bool RemoteVideoTerminalData::copy(RemoteVideoTerminalData& target) const {
    return copyTo(target, [&] { target._lists = _lists; });
}

// Fields and lists are emptied under one lock, so another thread that takes it cannot find one
// gone and the other still there.
void RemoteVideoTerminalData::clear() {
    const Lock lock(_mutex);
    _values.clear();
    _lists = {};
}

bool RemoteVideoTerminalData::getUserDefinedDataPacklet(klv::LocalSet& value,
                                                        unsigned int index) const {
    const auto entry = copyEntry(USER_DEFINED_DATA, index);
    // Only the packlet's bytes are stored, so the key is supplied here. A packlet inserted under
    // another key comes back with this one.
    return entry && value.set(kUserDefinedKey, *entry);
}

bool RemoteVideoTerminalData::insertUserDefinedDataPacklet(const klv::LocalSet& value) {
    return insert(USER_DEFINED_DATA, codecs::toBytes(value.getBytes()));
}

// Indexes start at zero: with two points stored, 0 and 1 are valid. False means either that there
// is no such entry or that its bytes could not be decoded.
bool RemoteVideoTerminalData::getPointOfInterestData(PointOfInterestData& value,
                                                     unsigned int index) const {
    const auto entry = copyEntry(POINT_OF_INTEREST, index);
    return entry && decodeNested(*entry, value);
}

bool RemoteVideoTerminalData::insertPointOfInterestData(const PointOfInterestData& value) {
    const auto entry = encodeNested(value);
    // A point that cannot be encoded adds nothing to the list.
    return entry && insert(POINT_OF_INTEREST, *entry);
}

bool RemoteVideoTerminalData::getAreaOfInterestData(AreaOfInterestData& value,
                                                    unsigned int index) const {
    const auto entry = copyEntry(AREA_OF_INTEREST, index);
    return entry && decodeNested(*entry, value);
}

bool RemoteVideoTerminalData::insertAreaOfInterestData(const AreaOfInterestData& value) {
    const auto entry = encodeNested(value);
    return entry && insert(AREA_OF_INTEREST, *entry);
}

// Later packlets move down one place: after index 1 of three is removed, the former index 2 is
// index 1. To remove several, go from the highest index down.
bool RemoteVideoTerminalData::removeUserDefinedDataPacklet(unsigned int index) {
    const Lock lock(_mutex);
    List& packlets = list(USER_DEFINED_DATA);
    if (index >= packlets.size()) return false;
    packlets.erase(packlets.begin() + index);
    return true;
}

// The number holds only for the moment of the call, since another thread may insert or remove
// right after. That is why copyEntry checks the index again under its own lock.
unsigned int RemoteVideoTerminalData::count(ItemEnum item) const {
    const Lock lock(_mutex);
    return static_cast<unsigned int>(list(item).size());
}

// Returns a copy and not a reference, because a reference into the list could dangle once the lock
// is released and another thread changes the list.
std::optional<Bytes> RemoteVideoTerminalData::copyEntry(ItemEnum item, unsigned int index) const {
    const Lock lock(_mutex);
    if (index >= list(item).size()) return std::nullopt;
    return list(item)[index];
}

bool RemoteVideoTerminalData::getEntry(ItemEnum item, Buffer& value, unsigned int index) const {
    const auto entry = copyEntry(item, index);
    return entry && codecs::appendBytes(value, *entry);
}

// The entry is taken by value and moved into the list, so a caller that passes a temporary pays
// for no second copy. There is no failure path besides an exception.
bool RemoteVideoTerminalData::insert(ItemEnum item, Entry entry) {
    const Lock lock(_mutex);
    list(item).push_back(std::move(entry));
    return true;
}

bool RemoteVideoTerminalData::insert(ItemEnum item, const Buffer& value) {
    return insert(item, codecs::storedBytes(value));
}

}  // namespace quarnel::misb
