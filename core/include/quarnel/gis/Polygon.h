#pragma once

#include "quarnel/gis/LineString.h"

namespace quarnel::gis {

/// An exterior ring with any number of holes. It is empty while the exterior ring is.
class QUARNEL_API Polygon final : public Geometry {
public:
    Polygon() : Geometry(POLYGON) {}

    /// Each refuses an open ring. An empty polygon takes the ring's subtype; any other refuses a
    /// ring of another subtype.
    bool setExteriorRing(const LineString& ring);
    bool addInteriorRing(const LineString& ring);

    GeometryTypeEnum getLineStringSubtype() const { return getSubtypeOf(LINESTRING); }
    GeometryTypeEnum getPointSubtype() const { return getSubtypeOf(POINT); }

    LineString& getExteriorRing() { return _exteriorRing; }
    const LineString& getExteriorRing() const { return _exteriorRing; }
    void getExteriorRing(LineString& ring) const { ring = _exteriorRing; }

    unsigned int getNumberOfInteriorRings() const {
        return static_cast<unsigned int>(_interiorRings.size());
    }
    /// The index must be below the count.
    LineString& getInteriorRing(unsigned int index) { return _interiorRings[index]; }
    const LineString& getInteriorRing(unsigned int index) const { return _interiorRings[index]; }
    /// False when there is no such ring.
    bool getInteriorRing(LineString& ring, unsigned int index) const;

    int getDimension() const override { return 2; }
    bool isEmpty() const override { return _exteriorRing.isEmpty(); }
    bool getEnvelope(Point& min, Point& max) const override;
    using Geometry::getEnvelope;
    void clear() override { *this = Polygon(); }

private:
    friend class WKBReader;
    friend class WKTReader;

    void alignMembers() override;
    bool admit(const LineString& ring);

    LineString _exteriorRing;
    std::vector<LineString> _interiorRings;
};

}  // namespace quarnel::gis
