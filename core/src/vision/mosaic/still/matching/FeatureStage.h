#pragma once

#include <vector>

#include "core/src/vision/mosaic/still/job/MosaicJob.h"

namespace quarnel::vision::sim {

using FeatureList = std::vector<tic_feature>;

/// The levels of an image's pyramid that are from 256 to 2047 pixels wide, but at least one.
struct LevelRange {
    explicit LevelRange(int imageWidth);

    int first = 0;
    int last = 0;
};

/// Takes the levels from the 5th to the 95th percentile to 0 ... 255.
tic_grey_image stretchTo8Bits(const tic_ushort_image& image);

/// The body of the stage `DETECT_FEATURES`. It leaves the features, a thumbnail and the histograms
/// of every image in the cache, and their keys in the results. An image that cannot be decoded is
/// logged, and has no keys. Throws StageFailure when an image has changed since it was read, or the
/// cache cannot be written.
Result detectFeatures(MosaicJob& job);

// These detect again what has left the cache since, and throw StageFailure when that fails.

/// None for an image without keys.
FeatureList loadFeatures(const MosaicJob& job, int image);
/// Those of a copy that is that many times smaller. They match images taken from higher up.
FeatureList loadShrunkFeatures(const MosaicJob& job, int image, double shrinkage);
tic_grey_image loadThumbnail(const MosaicJob& job, int image);
void restoreEntries(const MosaicJob& job, int image);

}  // namespace quarnel::vision::sim
