/*
 * Splits the uuid box into its 16-byte identifier and the data after it, and hands out copies of
 * both.
 */
#include "quarnel/codecs/jpeg2000/UUIDBox.h"

#include <algorithm>

#include "core/src/codecs/jpeg2000/boxes/BoxContents.h"
#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/bytes/ByteReader.h"

namespace quarnel::codecs::jpeg2000 {

using bytes::ByteReader;

bool UUIDBox::update() {
    if (!beginUpdate("uuid")) return false;
    ByteReader reader(contents());
    _fields = {readUUID(reader), toBytes(reader.rest())};
    return reader.ok();
}

// Writes the full identifier, so the caller's array needs room for 16 bytes.
void UUIDBox::getUUID(unsigned char uuid[16]) const {
    std::ranges::copy(_fields.uuid, uuid);
}

bool UUIDBox::getUUIDData(Buffer& data) const {
    return appendBytes(data, _fields.data);
}

}  // namespace quarnel::codecs::jpeg2000
