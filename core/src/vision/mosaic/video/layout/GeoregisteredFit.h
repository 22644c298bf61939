#pragma once

#include <vector>

#include "core/src/vision/mosaic/video/layout/Footprints.h"

namespace Tarrow {

/// A registration between two members of a set of key frames.
struct MeasuredPair {
    int a = 0;
    int b = 0;
    Homography aToB;
};

/// Moves frame-to-ground homographies, which come from the metadata, to a compromise with the
/// registrations between the frames. These weigh `fittingCoefficient`, and the metadata the rest
/// of 1. The results are normalised.
void FitKeyFrameHomographies(Homographies& frameToGround, const std::vector<MeasuredPair>& pairs,
                             const FrameRect& activeArea, double fittingCoefficient);

/// Does so where the metadata errs by more than the coefficient suits, as that of small aircraft
/// does: it then counts for less, and what all its footprints have in common not at all, as long as
/// the way of the frames tells. Returns what remains. A coefficient of 0 keeps the metadata.
FootprintErrors FitToFootprints(Homographies& frameToGround, const std::vector<MeasuredPair>& pairs,
                                const FrameRect& activeArea, double fittingCoefficient);

}  // namespace Tarrow
