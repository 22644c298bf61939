/*
 * Builds, closes and measures a line whose first point sets the variant that addPoint() then asks
 * of later ones.
 */
#include "quarnel/gis/LineString.h"

#include "core/src/gis/geometry/Kinds.h"

namespace quarnel::gis {

LineString::LineString(const std::vector<Point>& points) : Geometry(LINESTRING), _points(points) {
    if (!points.empty()) adoptVariant(points.front());
}

bool LineString::addPoint(const Point& point) {
    if (isEmpty()) adoptVariant(point);
    if (point.getGeometryType() != getPointSubtype()) return false;
    _points.push_back(point);
    return true;
}

bool LineString::getPoint(Point& point, unsigned int index) const {
    return index < _points.size() && _points[index].copy(point);
}

double LineString::getLength() const {
    double length = 0;
    const Point* previous = nullptr;
    for (const Point& point : _points) {
        // Skipped because distance2D() gives -1 for an empty point; (0 0), empty, (3 4) still
        // measures 5.
        if (point.isEmpty()) continue;
        if (previous) length += point.distance2D(*previous);
        previous = &point;
    }
    return length;
}

bool LineString::closeRing() {
    if (!hasEnds()) return false;
    // A line that is already closed gets no further copy of its first point and still reports
    // true.
    if (!isClosed()) _points.push_back(_points.front());
    return true;
}

bool LineString::hasEnds() const {
    return _points.size() >= 2 && !_points.front().isEmpty() && !_points.back().isEmpty();
}

void LineString::alignMembers() {
    for (Point& point : _points) alignMember(point);
}

}  // namespace quarnel::gis
