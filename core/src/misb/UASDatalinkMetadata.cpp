/*
 * Describes the items of the UAS Datalink local set in one table and builds the set's special
 * operations on it. The base class gets the table through the constructor, so the format of an
 * item is decided by its row there. Nested sets and packs are stored as encoded bytes: getNested()
 * and setNested() decode and encode them on each call, with the carrier type choosing between a
 * local set and a fixed length pack. The minimum set check works on a snapshot and looks into the
 * nested security set as well.
 */
#include "quarnel/misb/UASDatalinkMetadata.h"

#include "core/src/misb/items/Format.h"
#include "quarnel/misb/CoreIdentifier.h"
#include "quarnel/misb/ImageHorizonPixels.h"
#include "quarnel/misb/RemoteVideoTerminalData.h"
#include "quarnel/misb/SecurityMetadata.h"

namespace quarnel::misb {

using namespace items;

namespace {

// These two are passed as the last argument of signed rows in the table and tell how a reserved
// code reads. Position items use the error reading, attitude and velocity items the out of range
// one.
constexpr Reading kError = Reading::Error;
constexpr Reading kOutOfRange = Reading::OutOfRange;

// Tells whether a security set has what hasMinimumMetadataSet() asks of it. The getters serve as
// presence tests here: apart from the classification, the values they fetch are thrown away, which
// is why one string can take several of them.
bool isComplete(const SecurityMetadata& security) {
    SecurityMetadata::SecurityClassificationEnum classification{};
    SecurityMetadata::CountryCodingMethodEnum countryCoding{};
    SecurityMetadata::ObjectCountryCodingMethodEnum objectCoding{};
    std::string text;
    Buffer codes;
    unsigned short version = 0;
    // Needed whatever the classification is. The chain stops at the first item that can't be read.
    const bool hasBasics = security.getSecurityClassification(classification) &&
                           security.getCountryCodingMethod(countryCoding) &&
                           security.getClassifyingCountry(text) &&
                           security.getObjectCountryCodingMethod(objectCoding) &&
                           security.getObjectCountryCodes(codes) && security.getVersion(version);
    if (!hasBasics) return false;
    // Only a set with a classification other than UNCLASSIFIED must also carry the security
    // information, the caveats and the releasing instructions. The classification was read above,
    // so its initial value is never what is compared here.
    return classification == SecurityMetadata::UNCLASSIFIED ||
           (security.getSecurityInformation(text) && security.getCaveats(text) &&
            security.getReleasingInstructions(text));
}

}  // namespace

// A linear row gives the byte count, the range, the codes per unit and the units per code. The two
// factors must stay inverse to each other: 65535 codes over -900 to 19000 are 3.2932 per unit, or
// 0.30365 units per code, so 100 lies 1000 above the minimum and gets a code near 3293. A signed
// row gives one limit for both directions: 20 * 1638.35 is 32767, which leaves -32768 free for the
// reading named last. Changing a byte count means changing both factors too.
struct UASDatalinkMetadata::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {CHECKSUM,                            unsignedInteger(2)},
        {UNIX_TIMESTAMP,                      unsignedInteger(8)},
        {MISSION_ID,                          text(1, 127)},
        {PLATFORM_TAIL_NUMBER,                text(1, 127)},
        {PLATFORM_HEADING_ANGLE,
         unsignedLinear(2, {0, 360}, 182.041666667, 0.00549324788281)},
        {PLATFORM_PITCH_ANGLE,
         signedLinear(2, 20, 1638.35, 0.00061037018952, kOutOfRange)},
        {PLATFORM_ROLL_ANGLE,
         signedLinear(2, 50, 655.34, 0.0015259254738, kOutOfRange)},
        {PLATFORM_TRUE_AIRSPEED,              unsignedInteger(1).within(0, 255)},
        {PLATFORM_INDICATED_AIRSPEED,         unsignedInteger(1).within(0, 255)},
        {PLATFORM_DESIGNATION,                text(1, 127)},
        {IMAGE_SOURCE_SENSOR,                 text(1, 127)},
        {IMAGE_COORDINATE_SYSTEM,             text(1, 127)},
        {SENSOR_LATITUDE,                     latitude(kError)},
        {SENSOR_LONGITUDE,                    longitude(kError)},
        {SENSOR_TRUE_ALTITUDE,                altitude()},
        {SENSOR_HORIZONTAL_FIELD_OF_VIEW,
         unsignedLinear(2, {0, 180}, 364.0833333333, 0.00274662394141)},
        {SENSOR_VERTICAL_FIELD_OF_VIEW,
         unsignedLinear(2, {0, 180}, 364.0833333333, 0.00274662394141)},
        {SENSOR_RELATIVE_AZIMUTH_ANGLE,
         unsignedLinear(4, {0, 360}, 11930464.708333334, 8.38190317349e-08)},
        {SENSOR_RELATIVE_ELEVATION_ANGLE,
         signedLinear(4, 180, 11930464.708333334, 8.38190317349e-08, kError)},
        {SENSOR_RELATIVE_ROLL_ANGLE,
         unsignedLinear(4, {0, 360}, 11930464.708333334, 8.38190317349e-08)},
        {SLANT_RANGE,
         unsignedLinear(4, {0, 5000000}, 858.993459, 0.00116415321854)},
        {TARGET_WIDTH,
         unsignedLinear(2, {0, 10000}, 6.5535, 0.152590218967)},
        {FRAME_CENTER_LATITUDE,
         signedLinear(4, 90, 23860929.411111113, 4.19095158772e-08, kError)},
        {FRAME_CENTER_LONGITUDE,              longitude(kError)},
        {FRAME_CENTER_ELEVATION,
         unsignedLinear(2, {-900, 19000}, 3.29321608, 0.303654535744)},
        {OFFSET_CORNER_LATITUDE_1,
         signedLinear(2, 0.075, 436893.3333333333, 2.2888882107e-06, kError)},
        {OFFSET_CORNER_LONGITUDE_1,
         signedLinear(2, 0.075, 436893.3333333333, 2.2888882107e-06, kError)},
        {OFFSET_CORNER_LATITUDE_2,
         signedLinear(2, 0.075, 436893.3333333333, 2.2888882107e-06, kError)},
        {OFFSET_CORNER_LONGITUDE_2,
         signedLinear(2, 0.075, 436893.3333333333, 2.2888882107e-06, kError)},
        {OFFSET_CORNER_LATITUDE_3,
         signedLinear(2, 0.075, 436893.3333333333, 2.2888882107e-06, kError)},
        {OFFSET_CORNER_LONGITUDE_3,
         signedLinear(2, 0.075, 436893.3333333333, 2.2888882107e-06, kError)},
        {OFFSET_CORNER_LATITUDE_4,
         signedLinear(2, 0.075, 436893.3333333333, 2.2888882107e-06, kError)},
        {OFFSET_CORNER_LONGITUDE_4,
         signedLinear(2, 0.075, 436893.3333333333, 2.2888882107e-06, kError)},
        {ICING_DETECTED,                      unsignedInteger(1)},
        {WIND_DIRECTION,
         unsignedLinear(2, {0, 360}, 182.04166666666666, 0.00549324788281)},
        {WIND_SPEED,                          unsignedLinear(1, {0, 100}, 2.55, 0.392156862745)},
        {STATIC_PRESSURE,
         unsignedLinear(2, {0, 5000}, 13.107, 0.0762951094835)},
        {DENSITY_ALTITUDE,
         unsignedLinear(2, {-900, 19000}, 3.29321608, 0.303654535744)},
        {OUTSIDE_AIR_TEMPERATURE,             signedInteger(1).within(-128, 127)},
        {TARGET_LOCATION_LATITUDE,
         signedLinear(4, 90, 23860929.411111113, 4.19095158772e-08, kError)},
        {TARGET_LOCATION_LONGITUDE,           longitude(kError)},
        {TARGET_LOCATION_ELEVATION,
         unsignedLinear(2, {-900, 19000}, 3.29321608, 0.303654535744)},
        {TARGET_TRACK_GATE_WIDTH,             unsignedInteger(1).within(0, 255)},
        {TARGET_TRACK_GATE_HEIGHT,            unsignedInteger(1).within(0, 255)},
        {TARGET_ERROR_ESTIMATE_CE90,
         unsignedLinear(2, {0, 4095}, 16.003663003663, 0.06248569466697185)},
        {TARGET_ERROR_ESTIMATE_LE90,
         unsignedLinear(2, {0, 4095}, 16.003663003663, 0.06248569466697185)},
        {GENERIC_FLAG_DATA,                   unsignedInteger(1)},
        {SECURITY_LOCAL_METADATA_SET,         nested()},
        {DIFFERENTIAL_PRESSURE,
         unsignedLinear(2, {0, 5000}, 13.107, 0.07629510948348)},
        {PLATFORM_ANGLE_OF_ATTACK,
         signedLinear(2, 20, 1638.35, 0.00061037018951994, kOutOfRange)},
        {PLATFORM_VERTICAL_SPEED,
         signedLinear(2, 180, 182.038888888889, 0.00549333170568, kOutOfRange)},
        {PLATFORM_SIDESLIP_ANGLE,
         signedLinear(2, 20, 1638.35, 0.00061037018951994, kOutOfRange)},
        {AIRFIELD_BAROMETRIC_PRESSURE,
         unsignedLinear(2, {0, 5000}, 13.107, 0.0762951094835)},
        {AIRFIELD_ELEVATION,
         unsignedLinear(2, {-900, 19000}, 3.29321608, 0.303654535744)},
        {RELATIVE_HUMIDITY,                   unsignedLinear(1, {0, 100}, 2.55, 0.392156862745)},
        {PLATFORM_GROUND_SPEED,               unsignedInteger(1).within(0, 255)},
        {GROUND_RANGE,
         unsignedLinear(4, {0, 5000000}, 858.993459, 0.00116415321854)},
        {PLATFORM_FUEL_REMAINING,
         unsignedLinear(2, {0, 10000}, 6.5535, 0.152590218967)},
        {PLATFORM_CALL_SIGN,                  text(1, 127)},
        {WEAPON_LOAD,                         unsignedInteger(2)},
        {WEAPON_FIRED,                        unsignedInteger(1)},
        {LASER_PRF_CODE,                      unsignedInteger(2)},
        {SENSOR_FIELD_OF_VIEW_NAME,           unsignedInteger(1)},
        {PLATFORM_MAGNETIC_HEADING,
         unsignedLinear(2, {0, 360}, 182.041666666667, 0.00549324788281)},
        {UAS_LDS_VERSION_NUMBER,              unsignedInteger(1)},
        {ALTERNATE_PLATFORM_LATITUDE,         latitude(kError)},
        {ALTERNATE_PLATFORM_LONGITUDE,        longitude(kError)},
        {ALTERNATE_PLATFORM_ALTITUDE,
         unsignedLinear(2, {-900, 19000}, 3.29321608, 0.303654535744)},
        {ALTERNATE_PLATFORM_NAME,             text(1, 127)},
        {ALTERNATE_PLATFORM_HEADING,
         unsignedLinear(2, {0, 360}, 182.041666666667, 0.0054932478828)},
        {EVENT_START_TIME_UTC,                unsignedInteger(8)},
        {RVT_LOCAL_DATA_SET,                  nested()},
        {VMTI_LOCAL_DATA_SET,                 nested()},
        {SENSOR_ELLIPSOID_HEIGHT,             altitude()},
        {ALTERNATE_PLATFORM_ELLIPSOID_HEIGHT, altitude()},
        {OPERATIONAL_MODE,                    unsignedInteger(1)},
        {FRAME_CENTER_HEIGHT_ABOVE_ELLIPSOID, altitude()},
        {SENSOR_NORTH_VELOCITY,
         signedLinear(2, 327, 100.204892966361, 0.0099795525986511, kOutOfRange)},
        {SENSOR_EAST_VELOCITY,
         signedLinear(2, 327, 100.204892966361, 0.0099795525986511, kOutOfRange)},
        {IMAGE_HORIZON_PIXEL_PACK,            nested()},
        {CORNER_LATITUDE_FULL_1,              latitude(kError)},
        {CORNER_LONGITUDE_FULL_1,             longitude(kError)},
        {CORNER_LATITUDE_FULL_2,              latitude(kError)},
        {CORNER_LONGITUDE_FULL_2,             longitude(kError)},
        {CORNER_LATITUDE_FULL_3,              latitude(kError)},
        {CORNER_LONGITUDE_FULL_3,             longitude(kError)},
        {CORNER_LATITUDE_FULL_4,              latitude(kError)},
        {CORNER_LONGITUDE_FULL_4,             longitude(kError)},
        {PLATFORM_PITCH_ANGLE_FULL,
         signedLinear(4, 90, 23860929.41111111, 4.19095158772e-08, kOutOfRange)},
        {PLATFORM_ROLL_ANGLE_FULL,
         signedLinear(4, 90, 23860929.41111111, 4.19095158772e-08, kOutOfRange)},
        {PLATFORM_ANGLE_OF_ATTACK_FULL,
         signedLinear(4, 90, 23860929.41111111, 4.19095158772e-08, kOutOfRange)},
        {PLATFORM_SIDESLIP_ANGLE_FULL,
         signedLinear(4, 180, 11930464.705555556, 8.38190317544e-08, kOutOfRange)},
        {MIIS_CORE_IDENTIFIER,                nested()},
    };
    // clang-format on

    static constexpr Format kFormat{
        .items = kItems,
        .localKey = makeKey("06 0E 2B 34 02 0B 01 01 0E 01 03 01 01 00 00 00"),
        .acceptsAnyVersion = true,
        .checksum = {CHECKSUM, 2, runningSum},
    };
};

// The format is a static constant, so all sets of this class share it. It also carries the local
// set key and the rule for the two-byte checksum, a running sum stored under CHECKSUM.
UASDatalinkMetadata::UASDatalinkMetadata() : MetadataSet(Definition::kFormat) {}

// The caller must provide 16 bytes; the array bound in the signature isn't enforced by the
// language.
void UASDatalinkMetadata::getDefaultLocalSetKey(unsigned char key[16]) {
    copyKey(Definition::kFormat.localKey, key);
}

// This key isn't part of the format, which holds the default key only. It is built for each call
// and needs 16 bytes of room as well.
void UASDatalinkMetadata::getExperimentalLocalSetKey(unsigned char key[16]) {
    copyKey(makeKey("06 0E 2B 34 01 01 01 01 0F 00 00 00 00 00 00 00"), key);
}

bool UASDatalinkMetadata::clear(unsigned int tag) {
    // Only tags with a row in the table are accepted. For such a tag the result is true whether or
    // not the item was set, so it tells that the tag is known, not that something was removed.
    if (!Definition::kFormat.items.find(tag)) return false;
    clearItem(tag);
    return true;
}

// True if all items of the minimum set are present and the nested security set is complete. Pitch
// and roll count in either of two forms: the two-byte items reach only 20 and 50 degrees, so a
// steeper attitude, such as a pitch of 30, is carried by the four-byte item with its limit of 90.
// The waiver drops the condition on the checksum and no other.
bool UASDatalinkMetadata::hasMinimumMetadataSet(bool waiveChecksum) const {
    // One snapshot serves all tests below, so a change by another thread can't mix items of two
    // moments.
    const Values values = snapshot();
    SecurityMetadata security;
    // The order matters: the security set is taken from the snapshot and decoded only after
    // hasAll() has found it there, and isComplete() sees it only once it has been decoded.
    return (waiveChecksum || values.has(CHECKSUM)) &&
           (values.has(PLATFORM_PITCH_ANGLE) || values.has(PLATFORM_PITCH_ANGLE_FULL)) &&
           (values.has(PLATFORM_ROLL_ANGLE) || values.has(PLATFORM_ROLL_ANGLE_FULL)) &&
           values.hasAll({UNIX_TIMESTAMP,
                          MISSION_ID,
                          PLATFORM_HEADING_ANGLE,
                          PLATFORM_DESIGNATION,
                          IMAGE_SOURCE_SENSOR,
                          IMAGE_COORDINATE_SYSTEM,
                          SENSOR_LATITUDE,
                          SENSOR_LONGITUDE,
                          SENSOR_TRUE_ALTITUDE,
                          SENSOR_HORIZONTAL_FIELD_OF_VIEW,
                          SENSOR_VERTICAL_FIELD_OF_VIEW,
                          SENSOR_RELATIVE_AZIMUTH_ANGLE,
                          SENSOR_RELATIVE_ELEVATION_ANGLE,
                          SENSOR_RELATIVE_ROLL_ANGLE,
                          SLANT_RANGE,
                          TARGET_WIDTH,
                          FRAME_CENTER_LATITUDE,
                          FRAME_CENTER_LONGITUDE,
                          FRAME_CENTER_ELEVATION,
                          SECURITY_LOCAL_METADATA_SET,
                          UAS_LDS_VERSION_NUMBER}) &&
           decodeNested(values.bytes(SECURITY_LOCAL_METADATA_SET), security) &&
           isComplete(security);
}

// Asks for the offset corners only. The eight full corner items have tags of their own and don't
// count here, so a set that carries just those gives false.
bool UASDatalinkMetadata::fourCornersSet() const {
    return has({OFFSET_CORNER_LATITUDE_1, OFFSET_CORNER_LONGITUDE_1, OFFSET_CORNER_LATITUDE_2,
                OFFSET_CORNER_LONGITUDE_2, OFFSET_CORNER_LATITUDE_3, OFFSET_CORNER_LONGITUDE_3,
                OFFSET_CORNER_LATITUDE_4, OFFSET_CORNER_LONGITUDE_4});
}

// The gate items are stored in one byte as half the size in pixels. A stored 100 means 200 pixels,
// and the largest, 255, means 510, which is why the result needs more than one byte.
bool UASDatalinkMetadata::getGateSize(ItemEnum item, unsigned short& pixels) const {
    // Must return before the doubling, or a failed read would alter the caller's variable.
    if (!get(item, pixels)) return false;
    pixels *= 2;
    return true;
}

template <class Carrier, class Nested>
bool UASDatalinkMetadata::getNested(ItemEnum item, Nested& nested) const {
    // Held just long enough to find and copy the bytes. A unique_lock is used because it can be
    // released before the end of the function.
    std::unique_lock lock(_mutex);
    if (!_values.has(item)) return false;
    // The copy has to be made under the lock: decoding goes on after the release, when another
    // thread may already have replaced or cleared the stored item.
    const Bytes value = codecs::toBytes(_values.bytes(item));
    lock.unlock();
    // The carrier tells in which wrapping the nested object expects its bytes. Reading and writing
    // an item must name the same one.
    return decodeNested<Carrier>(value, nested);
}

template <class Carrier, class Nested>
bool UASDatalinkMetadata::setNested(ItemEnum item, const Nested& nested) {
    // Encoded before anything is stored, so if the nested object can't be encoded, the item keeps
    // its earlier value and the result is false.
    const auto value = encodeNested<Carrier>(nested);
    return value && set(item, *value);
}

// Gives a decoded copy. Changes to it reach this set only through setSecurityLocalMetadataSet().
bool UASDatalinkMetadata::getSecurityLocalMetadataSet(SecurityMetadata& value) const {
    return getNested<klv::LocalSet>(SECURITY_LOCAL_METADATA_SET, value);
}

bool UASDatalinkMetadata::setSecurityLocalMetadataSet(const SecurityMetadata& value) {
    return setNested<klv::LocalSet>(SECURITY_LOCAL_METADATA_SET, value);
}

// False both when the item is absent and when its bytes can't be decoded; the result doesn't tell
// the two apart.
bool UASDatalinkMetadata::getRVTLocalDataSet(RemoteVideoTerminalData& value) const {
    return getNested<klv::LocalSet>(RVT_LOCAL_DATA_SET, value);
}

bool UASDatalinkMetadata::setRVTLocalDataSet(const RemoteVideoTerminalData& value) {
    return setNested<klv::LocalSet>(RVT_LOCAL_DATA_SET, value);
}

// The horizon pixels travel as a fixed length pack, not as a local set with tags, hence the other
// carrier. The setter below must match.
bool UASDatalinkMetadata::getImageHorizonPixelPack(ImageHorizonPixels& value) const {
    return getNested<klv::FixedLengthPack>(IMAGE_HORIZON_PIXEL_PACK, value);
}

bool UASDatalinkMetadata::setImageHorizonPixelPack(const ImageHorizonPixels& value) {
    return setNested<klv::FixedLengthPack>(IMAGE_HORIZON_PIXEL_PACK, value);
}

// The identifier reads its own byte form, so it needs no carrier and takes the raw bytes from the
// Buffer overload. It is updated only if the item could be fetched.
bool UASDatalinkMetadata::getMIISCoreIdentifier(CoreIdentifier& value) const {
    Buffer bytes;
    return getMIISCoreIdentifier(bytes) && value.update(bytes);
}

// Counterpart of the getter: an identifier that fails to encode never reaches the Buffer overload,
// so the stored item stays as it is.
bool UASDatalinkMetadata::setMIISCoreIdentifier(const CoreIdentifier& value) {
    Buffer bytes;
    return value.encode(bytes) && setMIISCoreIdentifier(bytes);
}

}  // namespace quarnel::misb
