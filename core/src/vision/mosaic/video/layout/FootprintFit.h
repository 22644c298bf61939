#pragma once

#include <vector>

#include "core/src/vision/mosaic/video/layout/GeoregisteredFit.h"

namespace Tarrow {

/// How the footprints in the metadata differ from where the frames are placed.
struct FootprintErrors {
    /// What all footprints have in common, as where a compass is off.
    double turn = 0;  ///< In radians, like the tilt.
    double tilt = 0;
    double scale = 1;
    double delay = 0;  ///< In seconds.
    /// How far a frame's centre typically lies from its footprint's, in widths of a footprint.
    double centre = 0;
    /// How far off the placed frames may be, in such widths: two standard deviations, by all errors
    /// of ordinary size. Leaves out one that all positions share.
    double doubt = 0;
};

/// Moves frame-to-ground homographies, which come from the metadata, to where the registrations
/// between the frames join them. The metadata only says where all frames lie together, in metres.
/// What all its footprints err by is taken out as far as the way of the frames tells, and single
/// wild ones count for little. A coefficient of 0 keeps the metadata. False, with the frames left
/// there, where the metadata and the pictures contradict each other.
/// Without the times of the frames, in seconds, the metadata is taken to be on time.
bool FitToFootprints(Homographies& frameToGround, const std::vector<double>& times,
                     const std::vector<MeasuredPair>& pairs, const FrameRect& activeArea,
                     double fittingCoefficient, FootprintErrors& errors);

}  // namespace Tarrow
