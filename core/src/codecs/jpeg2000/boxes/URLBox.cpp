/*
 * Splits the url box into one byte, a 24-bit value and the text taken from the remaining bytes.
 */
#include "quarnel/codecs/jpeg2000/URLBox.h"

#include "libs/bytes/ByteReader.h"

namespace quarnel::codecs::jpeg2000 {

using bytes::ByteReader;

bool URLBox::update() {
    if (!beginUpdate("url ")) return false;
    ByteReader reader(contents());
    _fields = {reader.u8(), reader.u24(), std::string(reader.text(reader.remaining()))};
    return reader.ok();
}

}  // namespace quarnel::codecs::jpeg2000
