#pragma once

#include "core/src/image/matrix/Truncate.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Rectangle.h"

/// Geometry in the image plane that the object trackers share.
namespace quarnel::vision::objects {

using Vector = Point<double>;

inline double squaredDistance(const Vector& a, const Vector& b) {
    const Vector difference = a - b;
    return difference.dot(difference);
}

/// Adds a half and truncates toward zero.
inline int toPixel(double coordinate) {
    return truncateTo<int>(coordinate + 0.5);
}

inline Vector centreOf(const Rectangle& region) {
    return {region.getX() + region.getWidth() * 0.5, region.getY() + region.getHeight() * 0.5};
}

inline Rectangle centredOn(const Vector& centre, const Size& size) {
    return {toPixel(centre.getX() - size.getWidth() * 0.5),
            toPixel(centre.getY() - size.getHeight() * 0.5), size};
}

inline double areaOf(const Rectangle& region) {
    return static_cast<double>(region.getWidth()) * region.getHeight();
}

}  // namespace quarnel::vision::objects
