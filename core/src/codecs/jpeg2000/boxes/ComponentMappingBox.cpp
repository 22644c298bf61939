/*
 * Reads a cmap box as four-byte entries with no count in front: the end of the contents ends the
 * list.
 */
#include "quarnel/codecs/jpeg2000/ComponentMappingBox.h"

#include "libs/bytes/ByteReader.h"

namespace quarnel::codecs::jpeg2000 {

using bytes::ByteReader;

bool ComponentMappingBox::update() {
    if (!beginUpdate("cmap")) return false;
    ByteReader reader(contents());
    while (!reader.atEnd()) _fields.channels.push_back({reader.u16(), reader.u8(), reader.u8()});
    return reader.ok();
}

}  // namespace quarnel::codecs::jpeg2000
