#pragma once

#include <vector>

#include "libs/matching/features/MatchSet.h"
#include "libs/numerics/tnl_matrix.h"

namespace Tessel {

/// Improves `H`, which maps `pointsA` to `pointsB`, by minimising their Sampson corrections, each
/// multiplied by its weight. `H` comes back at another scale. `rms` is taken over the four
/// components of all weighted corrections, in pixels.
///
/// False, with `H` as it was and `rms` its own residual, when the minimiser fails. Without pairs,
/// and for lists of unequal length (which go to the assertion hook), `rms` is infinite.
bool RefineHomography(const std::vector<tnl_vector_2>& pointsA,
                      const std::vector<tnl_vector_2>& pointsB, const std::vector<double>& weights,
                      tnl_matrix_3x3& H, double& rms);

/// The same over the listed matches, or over all. A match weighs one over its A feature's scale.
bool RefineHomography(const MatchSet2View& matchSet, const std::vector<int>& indices,
                      tnl_matrix_3x3& H, double& rms);
bool RefineHomography(const MatchSet2View& matchSet, tnl_matrix_3x3& H, double& rms);

}  // namespace Tessel
