/*
 * Accepts closed rings of one variant as the exterior or interior rings of a polygon and copies
 * them out again.
 */
#include "quarnel/gis/Polygon.h"

#include "core/src/gis/geometry/Kinds.h"

namespace quarnel::gis {

bool Polygon::setExteriorRing(const LineString& ring) {
    return admit(ring) && ring.copy(_exteriorRing);
}

bool Polygon::addInteriorRing(const LineString& ring) {
    if (!admit(ring)) return false;
    _interiorRings.push_back(ring);
    return true;
}

// The exterior ring is not counted, so index 0 is the first interior ring.
bool Polygon::getInteriorRing(LineString& ring, unsigned int index) const {
    return index < _interiorRings.size() && _interiorRings[index].copy(ring);
}

bool Polygon::admit(const LineString& ring) {
    if (!ring.isClosed()) return false;
    // Only an empty polygon adopts; afterwards a ring of another variant fails the comparison
    // below.
    if (isEmpty()) adoptVariant(ring);
    return ring.getGeometryType() == getLineStringSubtype();
}

void Polygon::alignMembers() {
    alignMember(_exteriorRing);
    for (LineString& ring : _interiorRings) alignMember(ring);
}

}  // namespace quarnel::gis
