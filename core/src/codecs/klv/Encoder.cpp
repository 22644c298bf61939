/*
 * Appends an item to a buffer as one packet of its key and bytes, and a label as its key alone.
 */
#include "quarnel/codecs/klv/Encoder.h"

#include "core/src/codecs/klv/Wire.h"
#include "quarnel/codecs/klv/Label.h"

namespace quarnel::codecs::klv {

bool Encoder::encode(const Item& item, Buffer& output) const {
    return appendBytes(output, makePacket(item.getKey(), item.getBytes()));
}

bool Encoder::encode(const Label& label, Buffer& output) const {
    return appendBytes(output, label.getKey());
}

}  // namespace quarnel::codecs::klv
