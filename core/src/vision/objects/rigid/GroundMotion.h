#pragma once

#include <Eigen/Core>

#include "quarnel/base/Point.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision {

/// How the whole scene moves from one grey frame to the next of the same size.
class GroundMotion {
public:
    GroundMotion(const Image& before, const Image& now);

    /// How far the ground has moved that is at `place` now; 0 where the frames do not tell.
    Point<double> at(const Point<double>& place) const;

private:
    // In smaller pictures of the frames.

    int _shrinkage;
    Eigen::Vector2d _middle;
    /// The shift at the middle, the growth, and the turn.
    Eigen::Vector4d _motion;
};

}  // namespace quarnel::vision
