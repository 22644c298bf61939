/*
 * Takes the contents of a bpcc box as one byte per component, and refuses an empty list or more
 * than 16384 entries.
 */
#include "quarnel/codecs/jpeg2000/BitsPerComponentBox.h"

#include "core/src/codecs/jpeg2000/boxes/BoxContents.h"
#include "core/src/codecs/stream/BufferBytes.h"

namespace quarnel::codecs::jpeg2000 {

bool BitsPerComponentBox::update() {
    if (!beginUpdate("bpcc") || contents().empty() || contents().size() > kMaximumComponents) {
        return false;
    }
    _fields.bits = toBytes(contents());
    return true;
}

}  // namespace quarnel::codecs::jpeg2000
