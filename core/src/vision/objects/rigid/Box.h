/*
 * Describes a rectangle by a placement, which maps coordinates around its middle into the picture,
 * and by half its sides in those coordinates. Points are taken back through the inverse, where the
 * sides lie along the axes, while lengths and areas are multiplied by the scale. Changes return a
 * new box, whose constructor derives the inverse again, so the two always match.
 */
#pragma once

#include <algorithm>
#include <cmath>

#include "core/src/vision/objects/rigid/Similarity.h"
#include "quarnel/base/Rectangle.h"

namespace quarnel::vision::objects {

/// A rectangle that may be turned.
class Box {
public:
    // Not explicit, so a Rectangle can stand in where a Box is expected. An odd width keeps its
    // half: 5 gives 2.5.
    Box(const Rectangle& region)
        : Box(centreOf(region), region.getWidth() / 2.0, region.getHeight() / 2.0) {}
    /// Puts a rectangle there whose middle is the origin.
    Box(const Similarity& placement, double halfWidth, double halfHeight)
        : _placement(placement),
          _inverse(placement.inverse()),
          _halfWidth(halfWidth),
          _halfHeight(halfHeight) {}

    Box grown(double margin) const {
        // The margin is in pixels of the picture, the half sides are not: at a scale of 2, a
        // margin of 4 adds 2 to each.
        margin /= _placement.scale();
        return {_placement, _halfWidth + margin, _halfHeight + margin};
    }
    Box moved(const Similarity& motion) const {
        return {motion.after(_placement), _halfWidth, _halfHeight};
    }

    bool contains(double x, double y) const {
        // The edge itself is outside, so a box without width or height contains nothing.
        return std::abs(_inverse.x(x, y)) < _halfWidth && std::abs(_inverse.y(x, y)) < _halfHeight;
    }
    /// From 0 to 1: how surely what is in the middle of the box fills that place, too.
    float likelihood(double x, double y) const {
        const double across = _inverse.x(x, y) / _halfWidth;
        const double down = _inverse.y(x, y) / _halfHeight;
        // It is 1 around the middle, 0.95 halfway to a side, 0.2 at the middle of a side and 0.05
        // at the corners and beyond, so it never gets to 0.
        return static_cast<float>(std::clamp(1.2 - across * across - down * down, 0.05, 1.0));
    }
    Vector centre() const { return _placement({}); }
    double area() const { return 4 * _halfWidth * _halfHeight * std::pow(_placement.scale(), 2); }
    /// The shorter side.
    double breadth() const { return 2 * std::min(_halfWidth, _halfHeight) * _placement.scale(); }
    /// Holds it all.
    Rectangle bounds() const {
        const Vector across = _placement.turned({_halfWidth, 0});
        const Vector down = _placement.turned({0, _halfHeight});
        const Vector centre = this->centre();
        // Half the width of the upright rectangle around the turned one: half sides of 3 and 1
        // turned by 45 degrees reach about 2.83 each way.
        const double x = std::abs(across.getX()) + std::abs(down.getX());
        const double y = std::abs(across.getY()) + std::abs(down.getY());
        // Truncation alone would take -0.5 to 0 and cut off a part of the box.
        const int left = truncateTo<int>(std::floor(centre.getX() - x));
        const int top = truncateTo<int>(std::floor(centre.getY() - y));
        return {left, top,
                Size(truncateTo<unsigned int>(std::ceil(centre.getX() + x) - left),
                     truncateTo<unsigned int>(std::ceil(centre.getY() + y) - top))};
    }

private:
    Similarity _placement;
    Similarity _inverse;
    double _halfWidth;
    double _halfHeight;
};

}  // namespace quarnel::vision::objects
