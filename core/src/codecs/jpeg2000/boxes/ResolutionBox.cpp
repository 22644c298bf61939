/*
 * Fills the capture and display resolutions from the resc and resd boxes inside a res box; another
 * type inside makes update fail.
 */
#include "quarnel/codecs/jpeg2000/ResolutionBox.h"

#include "core/src/codecs/jpeg2000/boxes/BoxContents.h"

namespace quarnel::codecs::jpeg2000 {

bool ResolutionBox::update() {
    return beginUpdate("res ") && readMembers(contents(), [this](unsigned int type) -> Box* {
               if (type == makeType("resc")) return &_fields.capture;
               return type == makeType("resd") ? &_fields.display : nullptr;
           });
}

}  // namespace quarnel::codecs::jpeg2000
