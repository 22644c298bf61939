/*
 * Implements points, lines, polygons and the geometries made of several parts. A point derives its
 * variant from the values set on it; an empty line or polygon adopts the variant of the first part
 * offered, and later parts must match it. Copies out by index return false past the end, while the
 * collection's getGeometry() that returns a reference throws. Measurements are built up from the
 * parts, so a multi-line sums its lines and a collection takes its largest dimension.
 */
#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <utility>

#include "core/src/gis/geometry/Kinds.h"
#include "quarnel/gis/GeoCoordinate.h"

namespace quarnel::gis {

// Delegating to Point() leaves the point empty when the coordinate yields no position. Longitude
// becomes x and latitude y.
Point::Point(const GeoCoordinate& coordinate) : Point() {
    double latitude, longitude, altitude;
    if (!coordinate.get(latitude, longitude)) return;
    set(longitude, latitude);
    if (coordinate.getAltitude(altitude)) setZ(altitude);
}

Point::Point(const quarnel::Point<double>& point) : Point(point.getX(), point.getY()) {
    // A height of 0 counts as none, so (1, 2, 0) gets no Z while (1, 2, 3) does.
    if (point.getZ() != 0) setZ(point.getZ());
}

// The type code stays as it is, so a point already marked as POINT_Z keeps that variant.
void Point::set(double x, double y) {
    _x = x;
    _y = y;
    _isEmpty = false;
}

void Point::set(double x, double y, double z) {
    set(x, y);
    setZ(z);
}

void Point::set(double x, double y, double z, double m) {
    set(x, y, z);
    setM(m);
}

void Point::setZ(double z) {
    // The old type is read before it is replaced: a POINT_M becomes POINT_ZM, so its measure is
    // kept.
    _type = isMeasured() ? POINT_ZM : POINT_Z;
    _z = z;
    _isEmpty = false;
}

void Point::setM(double m) {
    _type = is3D() ? POINT_ZM : POINT_M;
    _m = m;
    _isEmpty = false;
}

// _z and _m count even in variants without them, so leftovers there would make points differ;
// alignMembers() resets them to 0.
bool Point::operator==(const Point& other) const {
    return _isEmpty == other._isEmpty && _type == other._type && equals2D(other) &&
           _z == other._z && _m == other._m;
}

double Point::distance2D(const Point& other) const {
    return _isEmpty || other._isEmpty ? -1 : std::hypot(_x - other._x, _y - other._y);
}

void Point::alignMembers() {
    if (!is3D()) _z = 0;
    if (!isMeasured()) _m = 0;
}

LineString::LineString(const std::vector<Point>& points) : Geometry(LINESTRING), _points(points) {
    if (!points.empty()) adoptVariant(points.front());
}

bool LineString::addPoint(const Point& point) {
    // Must come before the comparison below, or an empty line would judge its first point by a
    // variant it has not taken from any point.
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
        if (point.isEmpty()) continue;
        if (previous) length += point.distance2D(*previous);
        previous = &point;
    }
    return length;
}

bool LineString::closeRing() {
    if (!hasEnds()) return false;
    // push_back() copes with an argument from the same vector, even when it has to reallocate.
    if (!isClosed()) _points.push_back(_points.front());
    return true;
}

bool LineString::hasEnds() const {
    return _points.size() >= 2 && !_points.front().isEmpty() && !_points.back().isEmpty();
}

void LineString::alignMembers() {
    for (Point& point : _points) alignMember(point);
}

bool Polygon::setExteriorRing(const LineString& ring) {
    return admit(ring) && ring.copy(_exteriorRing);
}

bool Polygon::addInteriorRing(const LineString& ring) {
    if (!admit(ring)) return false;
    _interiorRings.push_back(ring);
    return true;
}

bool Polygon::getInteriorRing(LineString& ring, unsigned int index) const {
    return index < _interiorRings.size() && _interiorRings[index].copy(ring);
}

// An open ring is turned down before the polygon adopts anything, so it leaves the polygon
// unchanged.
bool Polygon::admit(const LineString& ring) {
    if (!ring.isClosed()) return false;
    if (isEmpty()) adoptVariant(ring);
    return ring.getGeometryType() == getLineStringSubtype();
}

void Polygon::alignMembers() {
    alignMember(_exteriorRing);
    for (LineString& ring : _interiorRings) alignMember(ring);
}

bool MultiGeometry::getGeometry(Geometry& target, unsigned int index) const {
    // The bounds test comes first, so a collection does not throw here.
    return index < getNumberOfGeometries() && getGeometry(index).copy(target);
}

void MultiGeometry::alignMembers() {
    for (unsigned int i = 0; i < getNumberOfGeometries(); ++i) alignMember(getGeometry(i));
}

bool MultiLineString::isClosed() const {
    return std::ranges::all_of(_members, &LineString::isClosed);
}

double MultiLineString::getLength() const {
    double length = 0;
    for (const LineString& line : _members) length += line.getLength();
    return length;
}

// The base copy brings the type, and add() rebuilds the index with pointers to the new members
// instead of those of `other`.
GeometryCollection::GeometryCollection(const GeometryCollection& other) : MultiGeometry(other) {
    for (const auto& member : other._members) add(duplicate(*member));
}

// The parameter is already a full copy, so assigning a collection to itself works, and the old
// members go away with it.
GeometryCollection& GeometryCollection::operator=(GeometryCollection other) {
    _type = other._type;
    _members.swap(other._members);
    _byKind.swap(other._byKind);
    return *this;
}

Geometry& GeometryCollection::getGeometry(unsigned int index) {
    return const_cast<Geometry&>(std::as_const(*this).getGeometry(index));
}

const Geometry& GeometryCollection::getGeometry(unsigned int index) const {
    if (index < _members.size()) return *_members[index];
    throw std::out_of_range("GeometryCollection::getGeometry(" + std::to_string(index) +
                            ") out of range");
}

int GeometryCollection::getDimension() const {
    // Stays -1 when there are no members, which keeps an empty collection apart from one of points
    // with dimension 0.
    int dimension = -1;
    for (const auto& member : _members) dimension = std::max(dimension, member->getDimension());
    return dimension;
}

// Takes ownership and needs a non-null member, as it is dereferenced at once. The returned
// reference outlives growth of the vector, which moves only the owning pointers.
Geometry& GeometryCollection::add(std::unique_ptr<Geometry> member) {
    Geometry& added = *_members.emplace_back(std::move(member));
    _byKind[added.getBaseType()].push_back(&added);
    return added;
}

void GeometryCollection::clearKind(GeometryTypeEnum kind) {
    // These pointers would dangle once the members below are destroyed. The lists of other kinds
    // stay valid, since their geometries do not move.
    _byKind[kind].clear();
    std::erase_if(_members, [&](const auto& member) { return member->getBaseType() == kind; });
}

bool GeometryCollection::copyMember(Geometry& target, unsigned int index) const {
    const GeometryTypeEnum kind = target.getBaseType();
    return index < count(kind) && _byKind[kind][index]->copy(target);
}

}  // namespace quarnel::gis
