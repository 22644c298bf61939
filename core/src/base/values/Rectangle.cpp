#include "quarnel/base/Rectangle.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdint>

namespace quarnel {

namespace {

/// One dimension of a rectangle, [low, high), wide enough that no sum overflows.
struct Interval {
    std::int64_t low;
    std::int64_t high;

    unsigned int extent() const { return static_cast<unsigned int>(high - low); }
    bool contains(double cell) const { return low <= cell && cell < high; }
    bool contains(Interval other) const { return low <= other.low && other.high <= high; }
    bool intersects(Interval other) const { return other.low < high && low < other.high; }
    Interval overlap(Interval other) const {
        return {std::max(low, other.low), std::min(high, other.high)};
    }
    Interval hull(Interval other) const {
        return {std::min(low, other.low), std::max(high, other.high)};
    }
    Interval grown(std::int64_t margin) const { return {low - margin, high + margin}; }

    bool shrink(std::int64_t margin) {
        const bool fits = extent() >= 2 * margin;
        if (fits) {
            *this = grown(-margin);
        } else if (extent() != 0) {
            high = low += (extent() - 1) / 2;
        }
        return fits;
    }
};

Interval makeInterval(std::int64_t low, unsigned int extent) {
    return {low, low + static_cast<int>(extent)};
}
Interval columns(const Rectangle& r) {
    return makeInterval(r.getX(), r.getWidth());
}
Interval rows(const Rectangle& r) {
    return makeInterval(r.getY(), r.getHeight());
}

Rectangle makeRectangle(Interval x, Interval y, int z = 0) {
    return {{static_cast<int>(x.low), static_cast<int>(y.low), z}, {x.extent(), y.extent()}};
}

int toCell(double coordinate) {
    return static_cast<int>(std::clamp<double>(coordinate, INT_MIN, INT_MAX));
}

Interval cellsAround(double coordinate) {
    return {toCell(std::floor(coordinate)), std::int64_t{toCell(std::ceil(coordinate))} + 1};
}

}  // namespace

Point<double> Rectangle::getCenter() const {
    return {getX() + getWidth() * 0.5, getY() + getHeight() * 0.5};
}

void Rectangle::getCorners(std::list<Point<int>>& corners) const {
    Point<int> found[4];
    getCorners(found);
    corners.assign(std::begin(found), std::end(found));
}

void Rectangle::getCorners(std::vector<Point<int>>& corners) const {
    corners.resize(4);
    getCorners(corners.data());
}

void Rectangle::getCorners(Point<int> corners[4]) const {
    corners[0] = getUpperLeft();
    corners[1] = getUpperRight();
    corners[2] = getLowerRight();
    corners[3] = getLowerLeft();
}

bool Rectangle::contains(const Rectangle& other) const {
    return columns(*this).contains(columns(other)) && rows(*this).contains(rows(other));
}

bool Rectangle::contains(const Point<int>& point) const {
    return columns(*this).contains(point.getX()) && rows(*this).contains(point.getY());
}

bool Rectangle::contains(const Point<double>& point) const {
    return columns(*this).contains(std::trunc(point.getX())) &&
           rows(*this).contains(std::trunc(point.getY()));
}

bool Rectangle::intersects(const Rectangle& a, const Rectangle& b) {
    return columns(a).intersects(columns(b)) && rows(a).intersects(rows(b));
}

Rectangle Rectangle::intersection(const Rectangle& a, const Rectangle& b) {
    if (!intersects(a, b)) return {};
    const Interval x = columns(a).overlap(columns(b));
    const Interval y = rows(a).overlap(rows(b));
    // A size that went below zero would come out as billions of cells, outside both rectangles.
    return x.low <= x.high && y.low <= y.high ? makeRectangle(x, y) : Rectangle();
}

Rectangle Rectangle::union_(const Rectangle& a, const Rectangle& b) {
    return makeRectangle(columns(a).hull(columns(b)), rows(a).hull(rows(b)));
}

void Rectangle::grow(unsigned int margin) {
    *this = makeRectangle(columns(*this).grown(margin), rows(*this).grown(margin), _point.getZ());
}

bool Rectangle::shrink(unsigned int margin) {
    Interval x = columns(*this);
    Interval y = rows(*this);
    const bool widthFits = x.shrink(margin);
    const bool heightFits = y.shrink(margin);
    *this = makeRectangle(x, y, _point.getZ());
    return widthFits && heightFits;
}

void Rectangle::include(const Point<int>& point) {
    // Not rounded like a fractional point, which would move a negative coordinate by one cell.
    if (getWidth() == 0 || getHeight() == 0) {
        *this = Rectangle(point.getX(), point.getY(), Size(1, 1));
    } else {
        include(Point<double>(point.getX(), point.getY()));
    }
}

void Rectangle::include(const Point<double>& point) {
    const double x = point.getX();
    const double y = point.getY();
    if (std::isnan(x) || std::isnan(y)) return;
    if (getWidth() == 0 || getHeight() == 0) {
        *this = Rectangle(toCell(x + 0.5), toCell(y + 0.5), Size(1, 1));
    } else {
        *this = makeRectangle(columns(*this).hull(cellsAround(x)), rows(*this).hull(cellsAround(y)),
                              _point.getZ());
    }
}

}  // namespace quarnel
