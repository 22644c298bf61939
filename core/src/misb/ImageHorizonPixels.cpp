/*
 * Reads and writes a pack of four one-byte coordinates and four angles that carries no tags, so a
 * value is known only by its place. Definition lists the fields in pack order, and update and
 * encode both follow it. For encode the coordinates are required, while angles may be left off the
 * end.
 */
#include "quarnel/misb/ImageHorizonPixels.h"

#include "core/src/misb/items/Format.h"

namespace quarnel::misb {

using namespace items;

struct ImageHorizonPixels::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {START_X0,        unsignedInteger(1)},
        {START_Y0,        unsignedInteger(1)},
        {END_X1,          unsignedInteger(1)},
        {END_Y1,          unsignedInteger(1)},
        {START_LATITUDE,  latitude(Reading::OutOfRange)},
        {START_LONGITUDE, longitude(Reading::OutOfRange)},
        {END_LATITUDE,    latitude(Reading::OutOfRange)},
        {END_LONGITUDE,   longitude(Reading::OutOfRange)},
    };
    // clang-format on

    static constexpr Format kFormat{
        .items = kItems,
        .localKey = makeKey("06 0E 2B 34 02 05 01 01 0E 01 03 02 08 00 00 00"),
    };
};

ImageHorizonPixels::ImageHorizonPixels() : MetadataSet(Definition::kFormat) {}

void ImageHorizonPixels::getDefaultPackKey(unsigned char key[16]) {
    copyKey(Definition::kFormat.localKey, key);
}

bool ImageHorizonPixels::update(const klv::FixedLengthPack& pack) {
    // Four coordinates of one byte and four angles of four bytes: 4 + 16 = 20.
    constexpr std::size_t kLongestValue = 20;
    const Lock lock(_mutex);
    _values.clear();
    if (pack.getKey() != _localKey || pack.getLength() > kLongestValue) return false;
    bytes::ByteReader reader(pack.getBytes());
    for (const Item& item : Definition::kItems) {
        // Results are not checked, so true tells only that key and length were acceptable.
        _values.read(item.tag, reader.bytes(item.coding.width));
    }
    return true;
}

bool ImageHorizonPixels::encode(klv::FixedLengthPack& pack) const {
    const Lock lock(_mutex);
    if (!_values.hasAll({START_X0, START_Y0, END_X1, END_Y1})) return false;
    Bytes value;
    // Stops at the first field without a value, because a gap would shift what follows into the
    // wrong place.
    for (unsigned int field = START_X0; _values.has(field); ++field) _values.write(field, value);
    return pack.set(_localKey, value);
}

bool ImageHorizonPixels::setCoordinates(FieldEnum first, unsigned char x, unsigned char y) {
    return x <= 100 && y <= 100 && setPair(first, x, y);
}

bool ImageHorizonPixels::setPair(FieldEnum first, double firstValue, double secondValue) {
    const Lock lock(_mutex);
    // The partner must be the next enumerator, as longitude is after latitude.
    return _values.set(first, firstValue) && _values.set(first + 1, secondValue);
}

}  // namespace quarnel::misb
