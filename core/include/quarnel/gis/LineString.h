#pragma once

#include "quarnel/gis/Point.h"

namespace quarnel::gis {

/// A path through points of one subtype; a ring when it ends where it began.
class QUARNEL_API LineString final : public Geometry {
public:
    LineString() : Geometry(LINESTRING) {}
    /// Takes the subtype of the first point, and the other points as they are.
    LineString(const std::vector<Point>& points);

    /// The first point sets the subtype; a later one of another subtype is refused.
    bool addPoint(const Point& point);

    GeometryTypeEnum getPointSubtype() const { return getSubtypeOf(POINT); }
    unsigned int getNumberOfPoints() const { return static_cast<unsigned int>(_points.size()); }

    /// The index must be below the count.
    Point& getPoint(unsigned int index) { return _points[index]; }
    const Point& getPoint(unsigned int index) const { return _points[index]; }
    Point& operator[](unsigned int index) { return _points[index]; }
    const Point& operator[](unsigned int index) const { return _points[index]; }

    /// Each is false when there is no such point.
    bool getPoint(Point& point, unsigned int index) const;
    bool getStartPoint(Point& point) const { return getPoint(point, 0); }
    bool getEndPoint(Point& point) const { return getPoint(point, getNumberOfPoints() - 1); }

    /// In the plane, passing over empty points.
    double getLength() const;

    bool isClosed() const { return hasEnds() && _points.front() == _points.back(); }
    /// Appends the first point unless the path ends there. False without two non-empty ends.
    bool closeRing();

    int getDimension() const override { return 1; }
    bool isEmpty() const override { return _points.empty(); }
    bool getEnvelope(Point& min, Point& max) const override;
    using Geometry::getEnvelope;
    void clear() override { *this = LineString(); }

private:
    friend class WKBReader;
    friend class WKTReader;

    void alignMembers() override;
    bool hasEnds() const;

    std::vector<Point> _points;
};

}  // namespace quarnel::gis
