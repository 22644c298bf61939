/*
 * Reads a cdef box: a 16-bit count, then three 16-bit values per channel; the count cannot keep
 * the loop going once a read has failed.
 */
#include "quarnel/codecs/jpeg2000/ChannelDefinitionBox.h"

#include "libs/bytes/ByteReader.h"

namespace quarnel::codecs::jpeg2000 {

using bytes::ByteReader;

bool ChannelDefinitionBox::update() {
    if (!beginUpdate("cdef")) return false;
    ByteReader reader(contents());
    for (int left = reader.u16(); left > 0 && reader.ok(); --left) {
        _fields.channels.push_back({reader.u16(), reader.u16(), reader.u16()});
    }
    return reader.ok();
}

}  // namespace quarnel::codecs::jpeg2000
