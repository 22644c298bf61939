/*
 * Stores points by value and gives point names to the counting and access that its base class does
 * for any single kind.
 */
#pragma once

#include "quarnel/gis/MultiGeometry.h"

namespace quarnel::gis {

/// Points that count as one geometry.
class QUARNEL_API MultiPoint final : public MultiGeometryOf<Point> {
public:
    MultiPoint() : MultiGeometryOf(MULTIPOINT) {}

    // Growth of the vector can invalidate references that `getPoint` returned earlier.
    void addPoint(const Point& point) { _members.push_back(point); }
    unsigned int getNumberOfPoints() const { return getNumberOfGeometries(); }
    Point& getPoint(unsigned int index) { return _members[index]; }
    const Point& getPoint(unsigned int index) const { return _members[index]; }
    bool getPoint(Point& point, unsigned int index) const { return getGeometry(point, index); }
};

}  // namespace quarnel::gis
