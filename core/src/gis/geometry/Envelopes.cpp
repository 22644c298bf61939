/*
 * Computes bounding boxes for geometries, either as two corner points or as a whole-number
 * rectangle. Lines and multi-part geometries feed their parts to a shared accumulator, which skips
 * empty ones. If nothing was gathered, the result is false and the outputs stay as they were. The
 * general rectangle form rounds the two corners outwards.
 */
#include <algorithm>
#include <cmath>

#include "core/src/gis/geometry/Kinds.h"

namespace quarnel::gis {
namespace {

/// Gathers the extremes of x and y, and of z and m where `variant` has them.
class Extremes {
public:
    explicit Extremes(GeometryType variant) : _variant(variant) {}

    void include(const Geometry& geometry) {
        Point low, high;
        if (geometry.getEnvelope(low, high)) include(low, high);
    }

    void include(const Point& low, const Point& high) {
        // The first box seeds both corners from low; widening by high right after lifts the
        // maximum.
        if (_min.isEmpty()) _min = _max = low;
        widen(_min, low, [](double a, double b) { return std::min(a, b); });
        widen(_max, high, [](double a, double b) { return std::max(a, b); });
    }

    bool get(Point& min, Point& max) const {
        if (_min.isEmpty()) return false;
        min = _min;
        max = _max;
        return true;
    }

private:
    void widen(Point& extreme, const Point& point, auto pick) const {
        extreme.set(pick(extreme.getX(), point.getX()), pick(extreme.getY(), point.getY()));
        if (Geometry::is3D(_variant)) extreme.setZ(pick(extreme.getZ(), point.getZ()));
        if (Geometry::isMeasured(_variant)) extreme.setM(pick(extreme.getM(), point.getM()));
    }

    GeometryType _variant;
    Point _min;
    Point _max;
};

/// Limited so that the difference of two still fits.
int toInt(double whole) {
    // Two limited values differ by at most 2,147,483,646, which fits an int. NaN is handled apart,
    // because clamp would pass it on and casting it is undefined.
    constexpr double kLimit = (1 << 30) - 1;
    return std::isnan(whole) ? 0 : static_cast<int>(std::clamp(whole, -kLimit, kLimit));
}

}  // namespace

bool Geometry::getEnvelope(Rectangle& envelope) const {
    Point min, max;
    if (!getEnvelope(min, max)) return false;
    // Rounding outwards keeps the geometry covered: x from 1.2 to 3.5 gives a left edge of 1 and a
    // width of 4 - 1 = 3.
    const int x = toInt(std::floor(min.getX()));
    const int y = toInt(std::floor(min.getY()));
    envelope =
        Rectangle(x, y, Size(toInt(std::ceil(max.getX())) - x, toInt(std::ceil(max.getY())) - y));
    return true;
}

bool Point::getEnvelope(Point& min, Point& max) const {
    if (_isEmpty) return false;
    min = max = *this;
    return true;
}

bool Point::getEnvelope(Rectangle& envelope) const {
    if (_isEmpty) return false;
    // With whole coordinates, rounding outwards would give a point no width, so its size is fixed
    // at 1 by 1.
    envelope = Rectangle(toInt(std::floor(_x)), toInt(std::floor(_y)), Size(1, 1));
    return true;
}

bool LineString::getEnvelope(Point& min, Point& max) const {
    Extremes extremes(_type);
    for (const Point& point : _points) extremes.include(point);
    return extremes.get(min, max);
}

bool Polygon::getEnvelope(Point& min, Point& max) const {
    // Holes lie inside the exterior ring and cannot widen it.
    return _exteriorRing.getEnvelope(min, max);
}

bool MultiGeometry::getEnvelope(Point& min, Point& max) const {
    Extremes extremes(_type);
    for (unsigned int i = 0; i < getNumberOfGeometries(); ++i) extremes.include(getGeometry(i));
    return extremes.get(min, max);
}

bool GeometryCollection::getEnvelope(Point& min, Point& max) const {
    // Points are measured with the collection's own type, while the total uses GEOMETRY and widens
    // just x and y.
    Extremes points(_type), all(GEOMETRY);
    for (const Geometry* point : _byKind[POINT]) points.include(*point);
    if (Point low, high; points.get(low, high)) all.include(low, high);
    for (int kind = LINESTRING; kind <= GEOMETRYCOLLECTION; ++kind) {
        for (const Geometry* member : _byKind[kind]) all.include(*member);
    }
    return all.get(min, max);
}

}  // namespace quarnel::gis
