/*
 * Translates Predator metadata to and from a KLV universal set. The item table in Definition
 * drives the inherited read and write, which move the plain fields between the set and _values.
 * Security metadata goes its own way: it is held in _values as one whole packet of key, BER length
 * and value, so that a universal or a local security set fits the same field. Decoding rebuilds
 * that packet from the set, encoding splits it again, and the typed getter and setter translate it
 * to and from a SecurityMetadata. Update and encode hold _mutex from start to end, so each works
 * on one consistent state.
 */
#include "quarnel/misb/PredatorMetadata.h"

#include "core/src/misb/items/Format.h"
#include "quarnel/codecs/klv/Decoder.h"
#include "quarnel/misb/SecurityMetadata.h"

namespace quarnel::misb {

using namespace items;

namespace {

// Set selects the form: a UniversalSet or a LocalSet, each filled by the matching
// SecurityMetadata::encode overload. A failed encode gives nullopt and no partial packet.
template <class Set>
std::optional<Bytes> encodePacket(const SecurityMetadata& security) {
    Set set;
    if (!security.encode(set)) return std::nullopt;
    // The packet starts with the key that the set itself carries, which is how a later reader
    // tells the two forms apart.
    return klv::makePacket(set.getKey(), set.getBytes());
}

// Splits a stored packet, since a universal set takes key and value separately. With 16 key bytes,
// a length byte of 5 and five value bytes, the reader passes 22 bytes and only the last five
// become the value.
bool addPacket(klv::UniversalSet& set, ByteSpan packet) {
    bytes::ByteReader reader(packet);
    const ByteSpan key = reader.bytes(klv::kKeyLength);
    // Order matters here: the length sits directly after the key, and reading it moves the reader
    // on to the first value byte.
    const ByteSpan value = reader.bytes(klv::readBerLength(reader));
    // The reader is checked first, so a packet that ends too early returns false before its key is
    // used or the set is changed.
    return reader.ok() && set.add(key.data(), value) == klv::UniversalSet::SUCCESS;
}

}  // namespace

// Each row ties a field to its format, its limits and its universal key. The two date-times admit
// 14 or 15 characters, the two lengths that withoutSeparator accepts. SECURITY_METADATA has no key
// because its packet brings its own, which is why update and encode treat it apart from the table.
struct PredatorMetadata::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {FRAME_CENTER_LATITUDE,    eitherFloatingPoint(8).within(-90, 90),
         makeKey("06 0E 2B 34 01 01 01 01 07 01 02 01 03 02 00 00")},
        {FRAME_CENTER_LONGITUDE,   eitherFloatingPoint(8).within(-180, 180),
         makeKey("06 0E 2B 34 01 01 01 01 07 01 02 01 03 04 00 00")},
        {FRAME_CENTER_ELEVATION,   eitherFloatingPoint(4),
         makeKey("06 0E 2B 34 01 01 01 0A 07 01 02 01 03 16 00 00")},
        {IMAGE_COORDINATE_SYSTEM,  shortText(),
         makeKey("06 0E 2B 34 01 01 01 01 07 01 01 01 00 00 00 00")},
        {TARGET_WIDTH,             eitherFloatingPoint(4).within(0, 99999),
         makeKey("06 0E 2B 34 01 01 01 01 07 01 09 02 01 00 00 00")},
        {START_DATE_TIME,          shortText().within(14, 15),
         makeKey("06 0E 2B 34 01 01 01 01 07 02 01 02 01 01 00 00")},
        {EVENT_START_DATE_TIME,    shortText().within(14, 15),
         makeKey("06 0E 2B 34 01 01 01 01 07 02 01 02 07 01 00 00")},
        {USER_DEFINED_TIME_STAMP,  unsignedInteger(8),
         makeKey("06 0E 2B 34 01 01 01 03 07 02 01 01 01 05 00 00")},
        {CORNER_LATITUDE_POINT_1,  eitherFloatingPoint(8).within(-90, 90),
         makeKey("06 0E 2B 34 01 01 01 03 07 01 02 01 03 07 01 00")},
        {CORNER_LATITUDE_POINT_2,  eitherFloatingPoint(8).within(-90, 90),
         makeKey("06 0E 2B 34 01 01 01 03 07 01 02 01 03 08 01 00")},
        {CORNER_LATITUDE_POINT_3,  eitherFloatingPoint(8).within(-90, 90),
         makeKey("06 0E 2B 34 01 01 01 03 07 01 02 01 03 09 01 00")},
        {CORNER_LATITUDE_POINT_4,  eitherFloatingPoint(8).within(-90, 90),
         makeKey("06 0E 2B 34 01 01 01 03 07 01 02 01 03 0A 01 00")},
        {CORNER_LONGITUDE_POINT_1, eitherFloatingPoint(8).within(-180, 180),
         makeKey("06 0E 2B 34 01 01 01 03 07 01 02 01 03 0B 01 00")},
        {CORNER_LONGITUDE_POINT_2, eitherFloatingPoint(8).within(-180, 180),
         makeKey("06 0E 2B 34 01 01 01 03 07 01 02 01 03 0C 01 00")},
        {CORNER_LONGITUDE_POINT_3, eitherFloatingPoint(8).within(-180, 180),
         makeKey("06 0E 2B 34 01 01 01 03 07 01 02 01 03 0D 01 00")},
        {CORNER_LONGITUDE_POINT_4, eitherFloatingPoint(8).within(-180, 180),
         makeKey("06 0E 2B 34 01 01 01 03 07 01 02 01 03 0E 01 00")},
        {SLANT_RANGE,              eitherFloatingPoint(4).within(0, 99999),
         makeKey("06 0E 2B 34 01 01 01 01 07 01 08 01 01 00 00 00")},
        {SENSOR_ROLL_ANGLE,        eitherFloatingPoint(4),
         makeKey("06 0E 2B 34 01 01 01 01 07 01 10 01 01 00 00 00")},
        {ANGLE_TO_NORTH,           eitherFloatingPoint(4).within(0, 360),
         makeKey("06 0E 2B 34 01 01 01 01 07 01 10 01 02 00 00 00")},
        {OBLIQUITY_ANGLE,          eitherFloatingPoint(4),
         makeKey("06 0E 2B 34 01 01 01 01 07 01 10 01 03 00 00 00")},
        {PLATFORM_ROLL_ANGLE,      eitherFloatingPoint(4),
         makeKey("06 0E 2B 34 01 01 01 07 07 01 10 01 04 00 00 00")},
        {PLATFORM_PITCH_ANGLE,     eitherFloatingPoint(4),
         makeKey("06 0E 2B 34 01 01 01 07 07 01 10 01 05 00 00 00")},
        {PLATFORM_HEADING_ANGLE,   eitherFloatingPoint(4),
         makeKey("06 0E 2B 34 01 01 01 07 07 01 10 01 06 00 00 00")},
        {HORIZONTAL_FIELD_OF_VIEW, eitherFloatingPoint(4).within(0, 180),
         makeKey("06 0E 2B 34 01 01 01 02 04 20 02 01 01 08 00 00")},
        {VERTICAL_FIELD_OF_VIEW,   eitherFloatingPoint(4).within(0, 180),
         makeKey("06 0E 2B 34 01 01 01 07 04 20 02 01 01 0A 01 00")},
        {DEVICE_ALTITUDE,          eitherFloatingPoint(4),
         makeKey("06 0E 2B 34 01 01 01 01 07 01 02 01 02 02 00 00")},
        {DEVICE_LATITUDE,          eitherFloatingPoint(8).within(-90, 90),
         makeKey("06 0E 2B 34 01 01 01 03 07 01 02 01 02 04 02 00")},
        {DEVICE_LONGITUDE,         eitherFloatingPoint(8).within(-180, 180),
         makeKey("06 0E 2B 34 01 01 01 03 07 01 02 01 02 06 02 00")},
        {IMAGE_SOURCE_DEVICE,      shortText(),
         makeKey("06 0E 2B 34 01 01 01 01 04 20 01 02 01 01 00 00")},
        {EPISODE_NUMBER,           shortText(),
         makeKey("06 0E 2B 34 01 01 01 01 01 05 05 00 00 00 00 00")},
        {DEVICE_DESIGNATION,       shortText(),
         makeKey("06 0E 2B 34 01 01 01 01 01 01 20 01 00 00 00 00")},
        {SECURITY_METADATA,        opaque()},
    };
    // clang-format on

    static constexpr Format kFormat{
        .items = kItems,
        .universalKey = makeKey("06 0E 2B 34 02 01 01 01 0E 01 01 02 01 01 00 00"),
    };
};

PredatorMetadata::PredatorMetadata() : MetadataSet(Definition::kFormat) {}

// The caller must supply room for 16 bytes; the array parameter is really a pointer, so its size
// is not checked.
void PredatorMetadata::getDefaultUniversalSetKey(unsigned char key[16]) {
    copyKey(Definition::kFormat.universalKey, key);
}

// Plain fields are read first, and a set refused there ends the call before the security set is
// looked for.
bool PredatorMetadata::update(const klv::UniversalSet& set) {
    const Lock lock(_mutex);
    if (!read(set)) return false;
    // The universal key is tried first, so it wins when a set holds both forms.
    for (const auto getKey :
         {SecurityMetadata::getDefaultUniversalSetKey, SecurityMetadata::getDefaultLocalSetKey}) {
        klv::Key key;
        getKey(key.data());
        if (const auto security = set.findItem(key)) {
            // findItem yields the value alone. The key is put back in front because the decoder in
            // getSecurityMetadata and the split in addPacket both need a full packet.
            return _values.set(SECURITY_METADATA, klv::makePacket(key, *security));
        }
    }
    // Security metadata is optional: a set without it still counts as read.
    return true;
}

// A false result can leave set partly filled, because the plain fields are written before the
// security packet is added and are not taken out again.
bool PredatorMetadata::encode(klv::UniversalSet& set) const {
    const Lock lock(_mutex);
    if (!write(set)) return false;
    return !_values.has(SECURITY_METADATA) || addPacket(set, _values.bytes(SECURITY_METADATA));
}

// Only the length is tested: 16 bytes are a bare key and are refused, 17 are accepted. Whether the
// bytes form a packet shows later, when they are split or decoded.
bool PredatorMetadata::setSecurityMetadata(const Buffer& value) {
    return value.getLength() > klv::kKeyLength && set(SECURITY_METADATA, value);
}

bool PredatorMetadata::getSecurityMetadata(SecurityMetadata& value) const {
    Buffer packet;
    klv::Decoder decoder;
    if (!getSecurityMetadata(packet) || !decoder.read(packet)) return false;
    // Clearing waits until a set has been decoded, so value keeps its old content when no packet
    // is stored or none can be decoded. The lambda is generic to reach the update overload of
    // either set type.
    const auto replaceWith = [&](const auto& set) {
        value.clear();
        return value.update(set);
    };
    // The decoder advances step by step until NONE. The first local or universal set found decides
    // the result, and anything after it is ignored.
    while (decoder.decode() != klv::Decoder::NONE) {
        if (klv::LocalSet set; decoder.getLocalSet(set)) return replaceWith(set);
        if (klv::UniversalSet set; decoder.getUniversalSet(set)) return replaceWith(set);
    }
    return false;
}

bool PredatorMetadata::setSecurityMetadata(const SecurityMetadata& value, bool asUniversalSet) {
    const auto packet = asUniversalSet ? encodePacket<klv::UniversalSet>(value)
                                       : encodePacket<klv::LocalSet>(value);
    // When encoding fails, the right side is not evaluated and the packet stored earlier stays in
    // place.
    return packet && set(SECURITY_METADATA, *packet);
}

}  // namespace quarnel::misb
