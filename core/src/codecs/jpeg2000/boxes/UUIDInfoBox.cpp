/*
 * Reads the list and then the URL of a uinf box from one shared buffer, so the two must come in
 * that order.
 */
#include "quarnel/codecs/jpeg2000/UUIDInfoBox.h"

#include "core/src/codecs/stream/BufferBytes.h"

namespace quarnel::codecs::jpeg2000 {

bool UUIDInfoBox::update() {
    Buffer boxes;
    return beginUpdate("uinf") && appendBytes(boxes, contents()) &&
           _fields.list.read(boxes, boxes.getLength()) &&
           _fields.url.read(boxes, boxes.getLength());
}

}  // namespace quarnel::codecs::jpeg2000
