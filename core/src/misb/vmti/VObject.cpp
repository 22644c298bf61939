#include "quarnel/misb/vmti/VObject.h"

#include "core/src/misb/vmti/Members.h"

namespace quarnel::misb {

using namespace items;

struct VObject::Definition {
    static constexpr Item kItems[] = {{ONTOLOGY_URI, text()}, {CLASS_NAME, text()}};

    static constexpr Format kFormat{
        .items = kItems,
        .localKey = makeKey("06 0E 2B 34 02 03 01 01 0E 01 03 03 09 00 00 00"),
        .update = Format::Update::ReplacesIfAccepted,
    };
};

VObject::VObject() : VMTISet(Definition::kFormat) {}

void VObject::getDefaultLocalSetKey(unsigned char key[16]) {
    copyKey(Definition::kFormat.localKey, key);
}

}  // namespace quarnel::misb
