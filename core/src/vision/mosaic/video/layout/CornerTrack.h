#pragma once

#include <array>
#include <limits>
#include <vector>

#include "core/src/vision/mosaic/video/interfaces/Records.h"

namespace Tarrow {

/// For each corner of a frame, the metres east and south of an origin.
using GroundCorners = std::array<double, 8>;
/// Both values of a corner that is not known.
constexpr double kUnknownPosition = std::numeric_limits<double>::max();

struct CornerTrackEntry {
    Ticks timestamp = 0;
    GroundCorners corners;
};
/// In the order of time.
using CornerTrack = std::vector<CornerTrackEntry>;

/// One entry for each sample, in the plane that touches the ellipsoid at the origin.
void BuildCornerTracks(double originLatitude, double originLongitude,
                       const std::vector<FrameCornerRecord>& samples, CornerTrack& track);

/// Linear in time. False before the first entry and after the last.
bool InterpolateCornerTrack(const CornerTrack& track, Ticks timestamp, GroundCorners& corners);

}  // namespace Tarrow
