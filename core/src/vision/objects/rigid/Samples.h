#pragma once

#include "core/src/image/Planes.h"
#include "core/src/vision/objects/Plane.h"

namespace quarnel::vision::objects {

/// What `greyAt` answers outside the frame.
inline constexpr double kNothing = -1;

/// Bilinear, in a `GREYSCALE` frame. Whole coordinates are the corners of pixels.
inline double greyAt(const Image& frame, const Vector& position) {
    const double x = position.getX() - 0.5;
    const double y = position.getY() - 0.5;
    if (!(x >= 0 && y >= 0 && x < frame.getWidth() - 1.0 && y < frame.getHeight() - 1.0)) {
        return kNothing;
    }
    const auto left = static_cast<unsigned int>(x);
    const auto top = static_cast<unsigned int>(y);
    const unsigned char* upper = planes::row(frame, top) + left;
    const unsigned char* lower = upper + frame.getStride();
    const double u = x - left;
    const double v = y - top;
    return (upper[0] * (1 - u) + upper[1] * u) * (1 - v) + (lower[0] * (1 - u) + lower[1] * u) * v;
}

}  // namespace quarnel::vision::objects
