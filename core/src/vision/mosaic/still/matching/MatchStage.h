#pragma once

#include <vector>

#include "core/src/vision/mosaic/still/job/MosaicJob.h"

namespace quarnel::vision::sim {

/// The body of the stage `ANALYZE_CONNECTIVITY`: the pairs that the pair matching type proposes.
Result choosePairs(MosaicJob& job, std::vector<ImagePair>& pairs);

/// The body of the stage `MATCH_PAIRS`. It leaves those that overlap in the results. If positions
/// have guided the choice, it goes on to pairs that they have missed.
Result matchSpecifiedPairs(MosaicJob& job, const std::vector<ImagePair>& pairs);

}  // namespace quarnel::vision::sim
