#pragma once

#include <array>
#include <limits>

#include "core/src/vision/mosaic/video/support/Homographies.h"

// What homographies make of the active area of a frame.
namespace Tarrow {

/// A rectangle of the mosaic's plane.
using Box = tic_rectangle<double>;

/// The cost of a set of which some member crosses the horizon.
constexpr double kInfiniteCost = std::numeric_limits<double>::max();

/// The corners of a rectangle under a homography, still homogeneous. Mapping them on is cheaper
/// than multiplying the homographies.
class MappedFrame {
public:
    MappedFrame(const Homography& H, const FrameRect& rect);

    MappedFrame mappedBy(const Homography& M) const;

    bool crossesHorizon() const;
    /// From (x0, y0) through (x1, y0) and (x1, y1) to (x0, y1).
    std::array<tnl_vector_2, 4> corners() const;
    double area() const;

private:
    MappedFrame() = default;

    std::array<tnl_vector_3, 4> _corners;
    /// Of the pixel (0, 0), which decides which side of the horizon is the near one.
    tnl_vector_3 _origin;
};

/// Whether the line at infinity separates a corner from the pixel (0, 0). True for NaN.
bool CrossesHorizon(const Homography& H, const FrameRect& rect);
double MappedArea(const Homography& H, const FrameRect& rect);
/// The larger of the shares of the rectangle that its images under H and its inverse cover; 0 when
/// either crosses the horizon.
double FrameOverlap(const Homography& H, const FrameRect& rect);
/// Not valid for an empty set.
Box MosaicBoundingBox(const FrameRect& rect, const Homographies& set);
/// The geometric mean of the factors by which the members scale lengths.
double MeanScale(const FrameRect& rect, const Homographies& set);

}  // namespace Tarrow
