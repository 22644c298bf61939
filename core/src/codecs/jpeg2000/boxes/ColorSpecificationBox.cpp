/*
 * Splits a colr box into three single bytes and the remaining method data; the braces evaluate the
 * reads from left to right, so field order must match byte order.
 */
#include "quarnel/codecs/jpeg2000/ColorSpecificationBox.h"

#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/bytes/ByteReader.h"

namespace quarnel::codecs::jpeg2000 {

using bytes::ByteReader;

bool ColorSpecificationBox::update() {
    if (!beginUpdate("colr")) return false;
    ByteReader reader(contents());
    _fields = {reader.u8(), reader.u8(), reader.u8(), toBytes(reader.rest())};
    return reader.ok();
}

bool ColorSpecificationBox::getMethodData(Buffer& data) const {
    return appendBytes(data, _fields.methodData);
}

}  // namespace quarnel::codecs::jpeg2000
