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
    /// What typically remains of a footprint's centre, in widths of a footprint.
    double centre = 0;
    /// How far off the placed frames may be, in such widths, for errors of ordinary size that the
    /// way of the frames doesn't show. Leaves out one that all positions share.
    double doubt = 0;
};

/// Moves frame-to-ground homographies, which come from the metadata, to where the registrations
/// between the frames want them. The metadata then only says where all of them lie together. What
/// all its footprints err by is taken out as far as the way of the frames tells. A coefficient of 0
/// keeps the metadata; from there to 1 the registrations weigh more. False, with nothing moved, for
/// frames that cannot be fitted.
bool FitToFootprints(Homographies& frameToGround, const std::vector<MeasuredPair>& pairs,
                     const FrameRect& activeArea, double fittingCoefficient,
                     FootprintErrors& errors);

}  // namespace Tarrow
