/*
 * Parses the rreq box, in which one width byte sets the size of the masks that follow, both the
 * two leading ones and those in the standard and vendor lists.
 */
#include "quarnel/codecs/jpeg2000/ReaderRequirementsBox.h"

#include <algorithm>
#include <bit>

#include "core/src/codecs/jpeg2000/boxes/BoxContents.h"
#include "libs/bytes/ByteReader.h"

namespace quarnel::codecs::jpeg2000 {

using bytes::ByteReader;

bool ReaderRequirementsBox::update() {
    if (!beginUpdate("rreq")) return false;
    ByteReader reader(contents());
    const unsigned char width = reader.u8();
    // Leaves widths 1, 2, 4 and 8; zero has no single bit and fails too.
    if (!std::has_single_bit(width) || width > 8) return false;
    _fields = {width, reader.unsignedOf(width), reader.unsignedOf(width)};
    for (int left = reader.u16(); left > 0 && reader.ok(); --left) {
        _fields.standard.push_back({reader.u16(), reader.unsignedOf(width)});
    }
    for (int left = reader.u16(); left > 0 && reader.ok(); --left) {
        _fields.vendor.push_back({readUUID(reader), reader.unsignedOf(width)});
    }
    return reader.ok();
}

// The caller's array must hold 16 bytes, and is left untouched when the index is out of range.
bool ReaderRequirementsBox::getVendorFeature(unsigned char uuid[16], unsigned short index) const {
    if (index >= _fields.vendor.size()) return false;
    std::ranges::copy(_fields.vendor[index].name, uuid);
    return true;
}

}  // namespace quarnel::codecs::jpeg2000
