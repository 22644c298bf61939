#pragma once

#include "quarnel/base/Point.h"
#include "quarnel/gis/Geometry.h"

namespace quarnel::gis {

class GeoCoordinate;

/// A position, with or without a height z and a measure m; or no position at all. Coordinates that
/// the subtype lacks are 0.
class QUARNEL_API Point final : public Geometry {
public:
    static constexpr int WKB_MIN_BYTES = 21;
    static constexpr int WKB_MAX_BYTES = 37;

    Point() : Geometry(POINT) {}
    Point(double x, double y) : Point() { set(x, y); }
    Point(double x, double y, double z) : Point() { set(x, y, z); }
    Point(double x, double y, double z, double m) : Point() { set(x, y, z, m); }
    /// x is the longitude, y the latitude and z the altitude. Empty unless it has a position.
    Point(const GeoCoordinate& coordinate);
    /// Two-dimensional when z is 0.
    Point(const quarnel::Point<double>& point);

    double getX() const { return _x; }
    double getY() const { return _y; }
    double getZ() const { return _z; }
    double getM() const { return _m; }

    /// Each raises the subtype to hold what is set, and ends emptiness.
    void set(double x, double y);
    void set(double x, double y, double z);
    void set(double x, double y, double z, double m);
    void setX(double x) { set(x, _y); }
    void setY(double y) { set(_x, y); }
    void setZ(double z);
    void setM(double m);

    /// Exact, and takes subtype and emptiness into account.
    bool operator==(const Point& other) const;
    /// Looks at x and y alone.
    bool equals2D(const Point& other) const { return _x == other._x && _y == other._y; }
    /// In the plane; -1 when either point is empty.
    double distance2D(const Point& other) const;

    int getDimension() const override { return 0; }
    bool isEmpty() const override { return _isEmpty; }
    bool getEnvelope(Point& min, Point& max) const override;
    /// The unit square that holds the point.
    bool getEnvelope(Rectangle& envelope) const override;
    void clear() override { *this = Point(); }

private:
    void alignMembers() override;

    double _x = 0;
    double _y = 0;
    double _z = 0;
    double _m = 0;
    bool _isEmpty = true;
};

}  // namespace quarnel::gis
