/*
 * Hands the VMTISet base a compile-time table of two text items, the set's default key and an
 * update mode; this code adds no reading or writing of its own.
 */
#include "quarnel/misb/vmti/VObject.h"

#include "core/src/misb/vmti/Members.h"

namespace quarnel::misb {

using namespace items;

struct VObject::Definition {
    static constexpr Item kItems[] = {{ONTOLOGY_URI, text()}, {CLASS_NAME, text()}};

    static constexpr Format kFormat{
        .items = kItems,
        .localKey = std::to_array(LOCAL_SET_KEY),
        .update = Format::Update::ReplacesIfAccepted,
    };
};

VObject::VObject() : VMTISet(Definition::kFormat) {}

void VObject::getDefaultLocalSetKey(unsigned char key[16]) {
    std::ranges::copy(LOCAL_SET_KEY, key);
}

}  // namespace quarnel::misb
