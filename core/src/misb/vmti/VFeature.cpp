/*
 * Holds a feature as two texts, a schema URI and the feature itself, and writes them under the
 * set's key.
 */
#include "quarnel/misb/vmti/VFeature.h"

#include "core/src/misb/vmti/Members.h"
#include "quarnel/misb/vmti/VObject.h"

namespace quarnel::misb {

using namespace items;

struct VFeature::Definition {
    static constexpr Item kItems[] = {{SCHEMA_URI, text()}, {FEATURE, text()}};

    static constexpr Format kFormat{
        .items = kItems,
        .localKey = std::to_array(LOCAL_SET_KEY),
        .update = Format::Update::ReplacesIfAccepted,
    };
};

VFeature::VFeature() : VMTISet(Definition::kFormat) {}

void VFeature::getDefaultLocalSetKey(unsigned char key[16]) {
    std::ranges::copy(LOCAL_SET_KEY, key);
}

bool VFeature::encode(klv::LocalSet& set) const {
    const Lock lock(_mutex);
    // Both items are plain text in _values, so there are no members to pass and the tuple is
    // empty.
    return set.set(_localKey) && writeItems(_values, std::tuple(), set);
}

}  // namespace quarnel::misb
