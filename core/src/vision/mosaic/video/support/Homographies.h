#pragma once

#include <vector>

#include "core/src/vision/mosaic/video/interfaces/Records.h"
#include "libs/imagecore/tic_rectangle.h"
#include "libs/imagecore/tic_truncate.h"
#include "libs/numerics/tnl_matrix.h"

namespace Tarrow {

using Homography = tnl_matrix_3x3;
using Homographies = std::vector<Homography>;

/// An active area in whole pixels. Its corners are (x0, y0) to (x1, y1).
using FrameRect = tic_rectangle<int>;

/// Truncates the corners, and orders them.
inline FrameRect toFrameRect(const AreaRect& area) {
    // Far beyond any frame, and small enough for differences not to overflow.
    constexpr double kLimit = 1 << 29;
    const auto whole = [&](double v) { return tic_truncate(std::clamp(v, -kLimit, kLimit)); };
    return FrameRect::from_corners(whole(area.x), whole(area.y), whole(area.x + area.width),
                                   whole(area.y + area.height));
}

inline double areaOf(const FrameRect& rect) {
    return static_cast<double>(rect.width()) * rect.height();
}

/// Divided by its Frobenius norm.
inline Homography normalised(const Homography& H) {
    return H / H.norm();
}

/// Scales about the origin, and then shifts.
inline Homography scaleAndShift(double scale, double dx = 0, double dy = 0) {
    return Homography{{scale, 0, dx}, {0, scale, dy}, {0, 0, 1}};
}

/// The same map between two images that are both `scale` times as large.
inline Homography rescaled(const Homography& H, double scale) {
    return scaleAndShift(scale) * H * scaleAndShift(1 / scale);
}

/// Has `M` follow every member, and normalises them.
inline void applyToAll(const Homography& M, Homographies& set) {
    for (Homography& H : set) H = normalised(M * H);
}

}  // namespace Tarrow
