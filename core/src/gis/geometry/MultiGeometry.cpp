/*
 * Copies members out by index, with false for an index past the end, and runs alignMember() over
 * all of them.
 */
#include "quarnel/gis/MultiGeometry.h"

#include "core/src/gis/geometry/Kinds.h"

namespace quarnel::gis {

bool MultiGeometry::getGeometry(Geometry& target, unsigned int index) const {
    return index < getNumberOfGeometries() && getGeometry(index).copy(target);
}

void MultiGeometry::alignMembers() {
    for (unsigned int i = 0; i < getNumberOfGeometries(); ++i) alignMember(getGeometry(i));
}

}  // namespace quarnel::gis
