#pragma once

#include <cfloat>

#include "libs/matching/features/FeatureSet.h"
#include "libs/matching/shortbaseline/PointGrid.h"

namespace Tessel {

/// The candidate whose descriptor differs least, and how much it and the next best differ.
struct Nearest {
    int index = -1;
    float difference = FLT_MAX;  ///< The sum over all bytes.
    float secondDifference = FLT_MAX;
};

Nearest findNearest(const std::uint8_t* descriptor, const FeatureSet& features,
                    const std::vector<GridPoint>& candidates);

/// Those of one level that have descriptors.
std::vector<int> describedFeatures(const FeatureSet& features, int level);
std::vector<GridPoint> describedPoints(const FeatureSet& features, int level);

}  // namespace Tessel
