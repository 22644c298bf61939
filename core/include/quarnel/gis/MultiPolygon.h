/*
 * Stores polygons by value and gives polygon names to what its base class does for any single
 * kind.
 */
#pragma once

#include "quarnel/gis/MultiGeometry.h"

namespace quarnel::gis {

/// Polygons that count as one geometry.
class QUARNEL_API MultiPolygon final : public MultiGeometryOf<Polygon> {
public:
    MultiPolygon() : MultiGeometryOf(MULTIPOLYGON) {}

    void addPolygon(const Polygon& polygon) { _members.push_back(polygon); }
    unsigned int getNumberOfPolygons() const { return getNumberOfGeometries(); }
    Polygon& getPolygon(unsigned int index) { return _members[index]; }
    const Polygon& getPolygon(unsigned int index) const { return _members[index]; }
    bool getPolygon(Polygon& polygon, unsigned int index) const {
        return getGeometry(polygon, index);
    }

    // Swaps the kind and keeps the variant: for `MULTIPOLYGON_Z`, 1006 - 6 + 3 gives 1003,
    // `POLYGON_Z`.
    GeometryTypeEnum getPolygonSubtype() const { return getSubtypeOf(POLYGON); }
};

}  // namespace quarnel::gis
