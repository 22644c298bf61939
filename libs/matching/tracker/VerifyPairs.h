#pragma once

#include <vector>

#include "libs/matching/tracker/TrackerParams.h"
#include "libs/numerics/tnl_matrix.h"

namespace Tessel {

/// The ascending indices of the pairs (m0[i], m1[i]) that move as one `VerifyModel`.
///
/// RANSAC finds the model. If it has enough support by `params`, it is fitted again to all its
/// inliers and every pair is judged anew. `imageWidth` is that of the tracking image.
std::vector<int> verifyPairs(const std::vector<tnl_vector_2>& m0,
                             const std::vector<tnl_vector_2>& m1, int model,
                             const TrackerParams& params, int imageWidth);

}  // namespace Tessel
