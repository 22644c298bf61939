/*
 * Parses the ihdr box, whose body must be exactly 14 bytes (4 + 4 + 2 + four single bytes), and
 * refuses a zero size or a component count outside 1 to kMaximumComponents.
 */
#include "quarnel/codecs/jpeg2000/ImageHeaderBox.h"

#include "core/src/codecs/jpeg2000/boxes/BoxContents.h"
#include "libs/bytes/ByteReader.h"

namespace quarnel::codecs::jpeg2000 {

using bytes::ByteReader;

bool ImageHeaderBox::update() {
    if (!beginUpdate("ihdr") || contents().size() != 14) return false;
    ByteReader reader(contents());
    _fields = {reader.u32(), reader.u32(), reader.u16(), reader.u8(),
               reader.u8(),  reader.u8(),  reader.u8()};
    return _fields.height > 0 && _fields.width > 0 && _fields.components > 0 &&
           _fields.components <= kMaximumComponents;
}

}  // namespace quarnel::codecs::jpeg2000
