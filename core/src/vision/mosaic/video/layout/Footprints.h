#pragma once

#include "core/src/vision/mosaic/video/support/Homographies.h"

namespace Tarrow {

/// How the footprints in the metadata differ from where the pictures place the frames.
struct FootprintErrors {
    /// Moves the placed frames to where the footprints agree with them best.
    Homography onGround = Homography::Identity();
    /// What all footprints have in common, as where a compass is off: each frame's pixels come to
    /// lie where its footprint says once this has moved them within the frame.
    Homography inFrame = Homography::Identity();
    /// What typically remains of a footprint's centre, and of its corners about that, in widths of
    /// a footprint.
    double centre = 0;
    double shape = 0;
};

/// Both take frames to the ground, in step. `trustInMetadata` is what common errors are doubted by.
FootprintErrors CompareFootprints(const Homographies& placed, const Homographies& footprints,
                                  const FrameRect& area, double trustInMetadata);

}  // namespace Tarrow
