/*
 * Fills the jp2h superbox by letting readMembers pass its inner boxes to the member that memberFor
 * picks, then requires a valid ihdr and at least one colr.
 */
#include "quarnel/codecs/jpeg2000/JP2HeaderBox.h"

#include "core/src/codecs/jpeg2000/boxes/BoxContents.h"

namespace quarnel::codecs::jpeg2000 {

bool JP2HeaderBox::update() {
    return beginUpdate("jp2h") &&
           readMembers(contents(), [this](unsigned int type) { return memberFor(type); }) &&
           _fields.image.isValid() && !_fields.colors.empty();
}

Box* JP2HeaderBox::memberFor(unsigned int type) {
    switch (type) {
        case makeType("ihdr"): return &_fields.image;
        case makeType("bpcc"): return &_fields.bits;
        case makeType("pclr"): return &_fields.palette;
        case makeType("cmap"): return &_fields.mapping;
        case makeType("cdef"): return &_fields.channels;
        case makeType("res "): return &_fields.resolution;
        // A colr box may repeat and gets its own element, while a repeated ihdr would be read into
        // the same member.
        case makeType("colr"): return &_fields.colors.emplace_back();
        default: return nullptr;
    }
}

}  // namespace quarnel::codecs::jpeg2000
