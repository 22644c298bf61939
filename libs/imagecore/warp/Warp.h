#pragma once

#include <array>

#include "libs/imagecore/tic_image_base.h"

namespace imagecore {

/// A projective map of positions, row by row. Pixel centres lie at whole coordinates.
using Projection = std::array<double, 9>;

enum class Interpolation {
    Nearest = 1,
    Linear = 2,
    Cubic = 4,  ///< Catmull-Rom.
};

/// Where the source ends. Samples beyond its box are never read: the box's edge pixels repeat.
enum class Edge {
    /// At the centres of its outermost pixels.
    Centres,
    /// At the outer sides of its outermost pixels, half a pixel further.
    Sides,
    /// As `Centres`, then fading into the destination's old values over one source pixel.
    Smooth,
};

struct WarpOptions {
    Interpolation interpolation = Interpolation::Linear;
    Edge edge = Edge::Centres;
};

enum class WarpResult { Done, BadImage, BadInterpolation, SingularTransform };

/// Resamples `sourceBox` of the source into `destinationBox` of the destination.
///
/// Both boxes are clipped to their images. Destination pixels that come from outside the source
/// box keep their values. Positions are not rounded to a grid; integer samples are rounded to the
/// nearest value and saturated. The images must not overlap.
///
/// Both images have the same number of channels and 8-bit, unsigned 16-bit or float elements.
WarpResult warp(tic_image_base destination, const tic_rectangle<int>& destinationBox,
                const tic_image_base& source, const tic_rectangle<int>& sourceBox,
                const Projection& sourceToDestination, const WarpOptions& options = {});

/// The map of a resize that scales the pixels as squares: the corner of pixel (0, 0), not its
/// centre, stays in place before the shift. Use it with `Edge::Sides`.
constexpr Projection resizeProjection(double xFactor, double yFactor, double xShift = 0,
                                      double yShift = 0) {
    return {xFactor, 0, xShift + (xFactor - 1) / 2, 0, yFactor, yShift + (yFactor - 1) / 2, 0,
            0,       1};
}

/// A rotation about (0, 0), anticlockwise as seen with rows running downwards, and then a shift.
Projection rotationProjection(double degrees, double xShift, double yShift);

}  // namespace imagecore
