#pragma once

#include <cmath>
#include <concepts>

#include "quarnel/Export.h"
#include "quarnel/base/Deserializer.h"
#include "quarnel/base/Serial.h"
#include "quarnel/base/Serializer.h"

namespace quarnel {

/// A position or a vector in two or three dimensions; in two, z is 0.
template <class T>
class QUARNEL_API Point : public Serial {
public:
    Point() = default;
    Point(T x, T y, T z = T()) : _x(x), _y(y), _z(z) {}

    T getX() const { return _x; }
    T getY() const { return _y; }
    T getZ() const { return _z; }
    void setX(T x) { _x = x; }
    void setY(T y) { _y = y; }
    void setZ(T z) { _z = z; }
    /// Leaves z as it is.
    void set(T x, T y) { set(x, y, _z); }
    void set(T x, T y, T z) { *this = Point(x, y, z); }

    bool operator==(const Point& other) const {
        return _x == other._x && _y == other._y && _z == other._z;
    }

    Point operator+(const Point& other) const {
        return {_x + other._x, _y + other._y, _z + other._z};
    }
    Point operator-(const Point& other) const {
        return {_x - other._x, _y - other._y, _z - other._z};
    }
    Point operator*(double factor) const {
        return {static_cast<T>(_x * factor), static_cast<T>(_y * factor),
                static_cast<T>(_z * factor)};
    }

    T dot(const Point& other) const { return _x * other._x + _y * other._y + _z * other._z; }
    Point cross(const Point& other) const {
        return {_y * other._z - _z * other._y, _z * other._x - _x * other._z,
                _x * other._y - _y * other._x};
    }

    /// The distance from the origin.
    double getLength() const {
        const double x = _x, y = _y, z = _z;
        return std::sqrt(x * x + y * y + z * z);
    }

    /// Scales to unit length. False, with nothing changed, for a vector of length 0.
    bool normalize() requires std::floating_point<T> {
        const auto length = static_cast<T>(getLength());
        if (length == 0) return false;
        set(_x / length, _y / length, _z / length);
        return true;
    }

    bool serialize(Serializer& serializer) const override {
        return serializer.serializeAll(_x, _y, _z);
    }
    bool deserialize(Deserializer& deserializer) override {
        return deserializer.deserializeAll(_x, _y, _z);
    }

private:
    T _x{};
    T _y{};
    T _z{};
};

}  // namespace quarnel
