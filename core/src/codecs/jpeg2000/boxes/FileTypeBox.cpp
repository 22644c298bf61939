/*
 * Parses the ftyp box: two 32-bit words, then four-byte codes to the end, and accepts the box when
 * one of those codes is "jp2 ".
 */
#include "quarnel/codecs/jpeg2000/FileTypeBox.h"

#include <algorithm>

#include "libs/bytes/ByteReader.h"

namespace quarnel::codecs::jpeg2000 {

using bytes::ByteReader;

bool FileTypeBox::update() {
    if (!beginUpdate("ftyp")) return false;
    ByteReader reader(contents());
    _fields = {reader.u32(), reader.u32()};
    while (reader.remaining() >= 4) _fields.compatible.push_back(reader.u32());
    return std::ranges::count(_fields.compatible, makeType("jp2 ")) > 0;
}

}  // namespace quarnel::codecs::jpeg2000
