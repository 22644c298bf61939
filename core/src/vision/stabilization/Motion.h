/*
 * Converts between a shift with an angle and the matrix that turns about the origin first and
 * shifts after, so that motions chain as matrix products.
 */
#pragma once

#include <cmath>

#include "quarnel/vision/Stabilizer.h"

namespace quarnel::vision::stabilization {

using Motion = Stabilizer::Motion;

inline Homography affine(double a, double b, double x, double c, double d, double y) {
    const double rows[2][3] = {{a, b, x}, {c, d, y}};
    Homography transform;
    transform.setValues(rows, 2);
    return transform;
}

inline Homography translation(double x, double y) {
    return affine(1, 0, x, 0, 1, y);
}

inline Homography motionToMatrix(const Motion& motion) {
    const double cosine = std::cos(motion.angle);
    const double sine = std::sin(motion.angle);
    return affine(cosine, sine, motion.x, -sine, cosine, motion.y);
}

/// Drops any scale.
inline Motion matrixToMotion(const Homography& transform) {
    // A uniform scale cancels out in the angle, which comes back within half a turn: 270 degrees
    // returns as -90.
    return {transform(0, 2), transform(1, 2), std::atan2(transform(0, 1), transform(0, 0))};
}

/// The inverse of `motionToMatrix(motion)`.
inline Homography undo(const Motion& motion) {
    // The right factor acts first, so the shift goes before the turn does.
    return motionToMatrix({0, 0, -motion.angle}) * translation(-motion.x, -motion.y);
}

}  // namespace quarnel::vision::stabilization
