#pragma once

#include "core/src/vision/mosaic/video/support/Homographies.h"

namespace Tarrow {

/// How the footprints in the metadata differ from where the pictures place the frames.
struct FootprintErrors {
    /// Moves the placed frames to where the footprints agree with them best.
    Homography onGround = Homography::Identity();
    /// What all footprints have in common, as where a compass is off.
    double turn = 0;  ///< In radians.
    double scale = 1;
    /// The footprints without that and without a common tilt.
    Homographies corrected;
    /// What typically remains of a footprint's centre, and of its corners about that, in widths of
    /// a footprint.
    double centre = 0;
    double shape = 0;
};

/// Both take frames to the ground, in step. `trustInMetadata` is what common errors are doubted by.
FootprintErrors CompareFootprints(const Homographies& placed, const Homographies& footprints,
                                  const FrameRect& area, double trustInMetadata);

}  // namespace Tarrow
