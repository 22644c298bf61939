/*
 * Parses the ulst box, a 16-bit count with exactly that many 16-byte identifiers, and copies them
 * out by index.
 */
#include "quarnel/codecs/jpeg2000/UUIDListBox.h"

#include <algorithm>

#include "core/src/codecs/jpeg2000/boxes/BoxContents.h"
#include "libs/bytes/ByteReader.h"

namespace quarnel::codecs::jpeg2000 {

using bytes::ByteReader;

bool UUIDListBox::update() {
    if (!beginUpdate("ulst")) return false;
    ByteReader reader(contents());
    const std::size_t count = reader.u16();
    // A count of 2 needs exactly 32 bytes, so the loop below can run to the end without counting.
    if (!reader.ok() || reader.remaining() != 16 * count) return false;
    while (!reader.atEnd()) _fields.uuids.push_back(readUUID(reader));
    return true;
}

bool UUIDListBox::getUUID(unsigned char uuid[16], unsigned int index) const {
    if (!isValid() || index >= _fields.uuids.size()) return false;
    std::ranges::copy(_fields.uuids[index], uuid);
    return true;
}

}  // namespace quarnel::codecs::jpeg2000
