/*
 * Parses the pclr box, where the per-column depth bytes decide how many bytes of palette data
 * follow.
 */
#include "quarnel/codecs/jpeg2000/PaletteBox.h"

#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/bytes/ByteReader.h"

namespace quarnel::codecs::jpeg2000 {

using bytes::ByteReader;

bool PaletteBox::update() {
    if (!beginUpdate("pclr")) return false;
    ByteReader reader(contents());
    _fields = {reader.u16(), toBytes(reader.bytes(reader.u8()))};
    std::size_t entryLength = 0;
    // A depth byte of 7 (8 bits) adds 1 byte and 8 adds 2; the top bit is masked off first.
    for (const unsigned char bits : _fields.bits) entryLength += (bits & 0x7F) / 8 + 1;
    _fields.palette = toBytes(reader.bytes(_fields.entries * entryLength));
    return reader.ok();
}

bool PaletteBox::getPalette(Buffer& palette) const {
    return appendBytes(palette, _fields.palette);
}

}  // namespace quarnel::codecs::jpeg2000
