#pragma once

#include <Eigen/Core>

#include "core/src/image/Planes.h"
#include "core/src/vision/objects/Plane.h"

namespace quarnel::vision::objects {

/// Red, green and blue.
using Colour = Eigen::Array3d;

inline bool isInFrame(const Image& frame, const Vector& position) {
    const double x = position.getX() - 0.5;
    const double y = position.getY() - 0.5;
    return x >= 0 && y >= 0 && x < frame.getWidth() - 1.0 && y < frame.getHeight() - 1.0;
}

/// Bilinear, in an `RGB24` frame that contains `position`. Whole coordinates are the corners of
/// pixels.
inline Colour colourAt(const Image& frame, const Vector& position) {
    const double x = position.getX() - 0.5;
    const double y = position.getY() - 0.5;
    const auto left = static_cast<unsigned int>(x);
    const auto top = static_cast<unsigned int>(y);
    const auto pixel = [](const unsigned char* at) { return Colour(at[0], at[1], at[2]); };
    const unsigned char* upper = planes::at(frame, left, top);
    const unsigned char* lower = upper + frame.getStride();
    const double u = x - left;
    const double v = y - top;
    return (pixel(upper) * (1 - u) + pixel(upper + 3) * u) * (1 - v) +
           (pixel(lower) * (1 - u) + pixel(lower + 3) * u) * v;
}

/// In squared grey levels, for greys as for colours.
inline double squared(const Colour& difference) {
    return difference.square().mean();
}

}  // namespace quarnel::vision::objects
