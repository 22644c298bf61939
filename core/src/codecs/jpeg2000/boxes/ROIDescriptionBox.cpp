/*
 * Parses the roid box: a count byte followed by regions of 19 bytes, so two regions need 39 bytes.
 */
#include "quarnel/codecs/jpeg2000/ROIDescriptionBox.h"

#include "libs/bytes/ByteReader.h"

namespace quarnel::codecs::jpeg2000 {

using bytes::ByteReader;

bool ROIDescriptionBox::update() {
    if (!beginUpdate("roid")) return false;
    ByteReader reader(contents());
    // Testing ok() ends the loop once a region runs past the body.
    for (int left = reader.u8(); left > 0 && reader.ok(); --left) {
        _fields.regions.push_back({reader.u8(),
                                   reader.u8(),
                                   reader.u8(),
                                   {reader.u32(), reader.u32()},
                                   {reader.u32(), reader.u32()}});
    }
    return reader.ok();
}

}  // namespace quarnel::codecs::jpeg2000
