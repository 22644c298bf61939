/*
 * Holds geometries of mixed kinds in one owning list, next to which it keeps a list of plain
 * pointers for each kind. The adders copy their argument to the heap and hand the copy to `add`.
 * The typed getters that return a reference look in the pointer list of their kind, so they need
 * neither a search nor a type test, while `getNumberOfGeometries` reads the owning list. Both
 * views must describe the same members: a change to one alone leaves dangling pointers, or members
 * that the typed getters miss.
 */
#pragma once

#include <array>
#include <memory>

#include "quarnel/gis/MultiLineString.h"
#include "quarnel/gis/MultiPoint.h"
#include "quarnel/gis/MultiPolygon.h"

namespace quarnel::gis {

/// Any mix of geometries. `getGeometry` counts all members in the order of their addition; the
/// other getters count within their own kind, and those that return a reference need an index
/// below that count.
class QUARNEL_API GeometryCollection final : public MultiGeometry {
public:
    GeometryCollection() : MultiGeometry(GEOMETRYCOLLECTION) {}
    // Has to be written out, since `unique_ptr` members cannot be copied and copied entries of
    // `_byKind` would point into `other`.
    GeometryCollection(const GeometryCollection& other);
    // Takes its argument by value, so the copy is complete before this object changes. If copying
    // throws, the old content stays, and assigning a collection to itself or to one of its own
    // members is no special case.
    GeometryCollection& operator=(GeometryCollection other);

    void addPoint(const Point& member) { add(std::make_unique<Point>(member)); }
    unsigned int getNumberOfPoints() const { return count(POINT); }
    Point& getPoint(unsigned int index) { return at<Point>(POINT, index); }
    const Point& getPoint(unsigned int index) const { return at<Point>(POINT, index); }
    // No kind is passed on, so the class of `target` has to tell in which list `index` counts.
    bool getPoint(Point& target, unsigned int index) const { return copyMember(target, index); }
    void clearPoints() { clearKind(POINT); }

    void addLineString(const LineString& member) { add(std::make_unique<LineString>(member)); }
    unsigned int getNumberOfLineStrings() const { return count(LINESTRING); }
    LineString& getLineString(unsigned int index) { return at<LineString>(LINESTRING, index); }
    const LineString& getLineString(unsigned int index) const {
        return at<LineString>(LINESTRING, index);
    }
    bool getLineString(LineString& target, unsigned int index) const {
        return copyMember(target, index);
    }
    void clearLineStrings() { clearKind(LINESTRING); }

    void addPolygon(const Polygon& member) { add(std::make_unique<Polygon>(member)); }
    unsigned int getNumberOfPolygons() const { return count(POLYGON); }
    Polygon& getPolygon(unsigned int index) { return at<Polygon>(POLYGON, index); }
    const Polygon& getPolygon(unsigned int index) const { return at<Polygon>(POLYGON, index); }
    bool getPolygon(Polygon& target, unsigned int index) const { return copyMember(target, index); }
    void clearPolygons() { clearKind(POLYGON); }

    void addMultiPoint(const MultiPoint& member) { add(std::make_unique<MultiPoint>(member)); }
    unsigned int getNumberOfMultiPoints() const { return count(MULTIPOINT); }
    MultiPoint& getMultiPoint(unsigned int index) { return at<MultiPoint>(MULTIPOINT, index); }
    const MultiPoint& getMultiPoint(unsigned int index) const {
        return at<MultiPoint>(MULTIPOINT, index);
    }
    bool getMultiPoint(MultiPoint& target, unsigned int index) const {
        return copyMember(target, index);
    }
    void clearMultiPoints() { clearKind(MULTIPOINT); }

    void addMultiLineString(const MultiLineString& member) {
        add(std::make_unique<MultiLineString>(member));
    }
    unsigned int getNumberOfMultiLineStrings() const { return count(MULTILINESTRING); }
    MultiLineString& getMultiLineString(unsigned int index) {
        return at<MultiLineString>(MULTILINESTRING, index);
    }
    const MultiLineString& getMultiLineString(unsigned int index) const {
        return at<MultiLineString>(MULTILINESTRING, index);
    }
    bool getMultiLineString(MultiLineString& target, unsigned int index) const {
        return copyMember(target, index);
    }
    void clearMultiLineStrings() { clearKind(MULTILINESTRING); }

    void addMultiPolygon(const MultiPolygon& member) {
        add(std::make_unique<MultiPolygon>(member));
    }
    unsigned int getNumberOfMultiPolygons() const { return count(MULTIPOLYGON); }
    MultiPolygon& getMultiPolygon(unsigned int index) {
        return at<MultiPolygon>(MULTIPOLYGON, index);
    }
    const MultiPolygon& getMultiPolygon(unsigned int index) const {
        return at<MultiPolygon>(MULTIPOLYGON, index);
    }
    bool getMultiPolygon(MultiPolygon& target, unsigned int index) const {
        return copyMember(target, index);
    }
    void clearMultiPolygons() { clearKind(MULTIPOLYGON); }

    // The copy is made before `add` runs, so a collection can be added to itself without becoming
    // its own member.
    void addGeometryCollection(const GeometryCollection& member) {
        add(std::make_unique<GeometryCollection>(member));
    }
    unsigned int getNumberOfGeometryCollections() const { return count(GEOMETRYCOLLECTION); }
    GeometryCollection& getGeometryCollection(unsigned int index) {
        return at<GeometryCollection>(GEOMETRYCOLLECTION, index);
    }
    const GeometryCollection& getGeometryCollection(unsigned int index) const {
        return at<GeometryCollection>(GEOMETRYCOLLECTION, index);
    }
    bool getGeometryCollection(GeometryCollection& target, unsigned int index) const {
        return copyMember(target, index);
    }
    void clearGeometryCollections() { clearKind(GEOMETRYCOLLECTION); }

    unsigned int getNumberOfGeometries() const override {
        return static_cast<unsigned int>(_members.size());
    }
    /// Each throws `std::out_of_range` when there is no such member.
    Geometry& getGeometry(unsigned int index) override;
    const Geometry& getGeometry(unsigned int index) const override;
    using MultiGeometry::getGeometry;

    int getDimension() const override;
    /// In x and y only. Both take their z and m from the least of the points or, without any, of
    /// the first member of the simplest kind.
    bool getEnvelope(Point& min, Point& max) const override;
    using MultiGeometry::getEnvelope;
    // Assigning a fresh collection resets the subtype together with the members and the lists by
    // kind.
    void clear() override { *this = GeometryCollection(); }

private:
    friend class WKBReader;
    friend class WKTReader;

    // Takes over ownership. The pointer has to be filed under the base kind: a `POINT_Z`, code
    // 1001, belongs in slot 1, and its full code would lie outside `_byKind`.
    Geometry& add(std::unique_ptr<Geometry> member);
    void clearKind(GeometryTypeEnum kind);
    bool copyMember(Geometry& target, unsigned int index) const;
    // `kind` must be a base code, since it is used as an unchecked array index.
    unsigned int count(GeometryTypeEnum kind) const {
        return static_cast<unsigned int>(_byKind[kind].size());
    }

    // Neither the index nor the cast is checked: `Member` must be the class that belongs to
    // `kind`. Constness does not reach through the stored pointers, so this const method yields a
    // mutable reference, and the public const getters put the const back.
    template <class Member>
    Member& at(GeometryTypeEnum kind, unsigned int index) const {
        return static_cast<Member&>(*_byKind[kind][index]);
    }

    // Owns the members, in the order of their addition. They live on the heap, so growth of this
    // vector leaves their addresses, and thus the pointers in `_byKind`, intact.
    std::vector<std::unique_ptr<Geometry>> _members;
    // Indexed by base code, 0 to 7; slot 0 is for `GEOMETRY`, which has no class of its own. After
    // a point, a line and another point, slot 1 has two entries and slot 2 one, so `getPoint(1)`
    // and `getGeometry(2)` give the same object.
    std::array<std::vector<Geometry*>, GEOMETRYCOLLECTION + 1> _byKind;
};

}  // namespace quarnel::gis
