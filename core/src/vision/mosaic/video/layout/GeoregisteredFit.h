#pragma once

#include <vector>

#include "core/src/vision/mosaic/video/support/Homographies.h"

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

}  // namespace Tarrow
