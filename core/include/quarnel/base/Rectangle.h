#pragma once

#include <list>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Size.h"

namespace quarnel {

/// The cells x <= i < x + width, y <= j < y + height. In the names y grows upwards: "bottom" and
/// "lower" mean y, "top" and "upper" y + height. The position's z is only carried and compared.
class QUARNEL_API Rectangle {
public:
    Rectangle() = default;
    Rectangle(const Point<int>& point, const Size& size) : _point(point), _size(size) {}
    Rectangle(int x, int y, const Size& size) : _point(x, y), _size(size) {}

    bool operator==(const Rectangle&) const = default;

    int getX() const { return _point.getX(); }
    int getY() const { return _point.getY(); }
    unsigned int getWidth() const { return _size.getWidth(); }
    unsigned int getHeight() const { return _size.getHeight(); }
    Point<int> getPoint() const { return _point; }
    Size getSize() const { return _size; }

    int getLeft() const { return getX(); }
    int getBottom() const { return getY(); }
    int getRight() const {
        return static_cast<int>(static_cast<unsigned int>(getX()) + getWidth());
    }
    int getTop() const { return static_cast<int>(static_cast<unsigned int>(getY()) + getHeight()); }
    Point<int> getLowerLeft() const { return _point; }
    Point<int> getLowerRight() const { return {getRight(), getBottom()}; }
    Point<int> getUpperLeft() const { return {getLeft(), getTop()}; }
    Point<int> getUpperRight() const { return {getRight(), getTop()}; }
    Point<double> getCenter() const;

    /// Upper left, upper right, lower right, lower left, in place of what `corners` held.
    void getCorners(std::list<Point<int>>& corners) const;
    void getCorners(std::vector<Point<int>>& corners) const;
    void getCorners(Point<int> corners[4]) const;

    void set(const Point<int>& point, const Size& size) { *this = Rectangle(point, size); }
    /// Leaves z as it is.
    void set(int x, int y, const Size& size) { set({x, y, _point.getZ()}, size); }
    void setPoint(const Point<int>& point) { _point = point; }
    void setSize(const Size& size) { _size = size; }
    void setX(int x) { _point.setX(x); }
    void setY(int y) { _point.setY(y); }
    void setWidth(int width) { _size.setWidth(static_cast<unsigned int>(width)); }
    void setHeight(int height) { _size.setHeight(static_cast<unsigned int>(height)); }

    bool contains(const Rectangle& other) const;
    bool contains(const Point<int>& point) const;
    /// The coordinates are truncated toward zero first.
    bool contains(const Point<double>& point) const;

    /// Touching along an edge is not intersecting.
    static bool intersects(const Rectangle& a, const Rectangle& b);
    bool intersects(const Rectangle& other) const { return intersects(*this, other); }
    /// All zero when the two do not intersect.
    static Rectangle intersection(const Rectangle& a, const Rectangle& b);
    Rectangle intersection(const Rectangle& other) const { return intersection(*this, other); }
    /// The box around both. An empty rectangle counts with its position.
    static Rectangle union_(const Rectangle& a, const Rectangle& b);
    Rectangle union_(const Rectangle& other) const { return union_(*this, other); }

    /// Moves every edge outwards.
    void grow(unsigned int margin);
    /// Moves every edge inwards. A dimension too small for that collapses onto its middle cell,
    /// and the result is false.
    bool shrink(unsigned int margin);
    /// Grows by whole cells until the point is inside. An empty rectangle becomes the point's cell.
    void include(const Point<int>& point);
    void include(const Point<double>& point);

private:
    Point<int> _point;
    Size _size;
};

}  // namespace quarnel
