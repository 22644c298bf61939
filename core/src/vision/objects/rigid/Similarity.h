#pragma once

#include <cmath>

#include "core/src/vision/objects/Plane.h"

namespace quarnel::vision::objects {

/// Turns and scales the plane about the origin, and then shifts it.
class Similarity {
public:
    Similarity() = default;
    Similarity(const Vector& shift, double angle = 0, double scale = 1)
        : _x(shift.getX()),
          _y(shift.getY()),
          _cos(scale * std::cos(angle)),
          _sin(scale * std::sin(angle)) {}

    double x(double x, double y) const { return _x + _cos * x - _sin * y; }
    double y(double x, double y) const { return _y + _sin * x + _cos * y; }
    Vector operator()(const Vector& place) const {
        return {x(place.getX(), place.getY()), y(place.getX(), place.getY())};
    }
    /// What becomes of the way from one place to another.
    Vector turned(const Vector& way) const { return (*this)(way)-Vector(_x, _y); }

    /// In radians.
    double angle() const { return std::atan2(_sin, _cos); }
    double scale() const { return std::hypot(_sin, _cos); }

    /// The same turn and scale, with another shift, which takes `from` to `to`.
    Similarity taking(const Vector& from, const Vector& to) const {
        return {to - turned(from), angle(), scale()};
    }
    Similarity after(const Similarity& first) const {
        return {(*this)({first._x, first._y}), angle() + first.angle(), scale() * first.scale()};
    }
    /// The same in a picture that is `factor` times as large.
    Similarity zoomed(double factor) const { return {Vector(_x, _y) * factor, angle(), scale()}; }
    Similarity inverse() const {
        return Similarity({}, -angle(), 1 / scale()).taking({_x, _y}, {});
    }

private:
    double _x = 0;
    double _y = 0;
    double _cos = 1;
    double _sin = 0;
};

}  // namespace quarnel::vision::objects
