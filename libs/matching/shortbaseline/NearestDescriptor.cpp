/*
 * Finds the nearest descriptor by comparing all candidates, and lists the features of a level that
 * can be compared. Candidates carry indices into a feature set, so `findNearest` must be given the
 * set they were taken from.
 */
#include "libs/matching/shortbaseline/NearestDescriptor.h"

#include <algorithm>
#include <cstdlib>

namespace Tessel {

namespace {

// The compiler turns this loop into the processor's 16-byte instruction for it.
int sumAbsoluteDifferences(const std::uint8_t* a, const std::uint8_t* b, int length) {
    int sum = 0;
    for (int i = 0; i < length; ++i) sum += std::abs(a[i] - b[i]);
    return sum;
}

}  // namespace

Nearest findNearest(const std::uint8_t* descriptor, const FeatureSet& features,
                    const std::vector<GridPoint>& candidates) {
    // Bytes past the last multiple of 16 are ignored: of 70, the first 64 count.
    const int wholeBlocks = features.descriptorLength() / 16 * 16;
    Nearest nearest;
    for (const GridPoint& candidate : candidates) {
        const std::uint8_t* other = features.descriptor(candidate.index, 0);
        // If nothing can be compared, the index stays -1 and both differences stay at FLT_MAX.
        if (!descriptor || !other) continue;
        const float difference = sumAbsoluteDifferences(descriptor, other, wholeBlocks);
        // A new best moves the old one to second place: 50, 30, 40 end as 30 and 40. On a tie the
        // earlier candidate stays, and both differences are equal.
        if (difference < nearest.difference) {
            nearest = {candidate.index, difference, nearest.difference};
        } else {
            nearest.secondDifference = std::min(nearest.secondDifference, difference);
        }
    }
    return nearest;
}

std::vector<int> describedFeatures(const FeatureSet& features, int level) {
    std::vector<int> indices;
    features.featuresWithDescriptorsAtLevel(level, indices);
    return indices;
}

std::vector<GridPoint> describedPoints(const FeatureSet& features, int level) {
    std::vector<GridPoint> points;
    for (const int i : describedFeatures(features, level)) {
        points.push_back({i, features.feature(i).x, features.feature(i).y});
    }
    return points;
}

}  // namespace Tessel
