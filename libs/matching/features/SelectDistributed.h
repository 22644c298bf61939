#pragma once

#include <vector>

#include "libs/imagecore/features/tic_peaks.h"

namespace Tessel {

/// About `target` of the candidates, which lie in a region of the given size, spread over it.
///
/// The region is cut into cells that should give at most ten each. Where some have too few, the
/// quota of all rises until the target is met or passed. The result runs cell by cell, in rows,
/// and within a cell from the strongest down.
std::vector<tic_corner_candidate> selectDistributed(
    const std::vector<tic_corner_candidate>& candidates, int width, int height, int target);

}  // namespace Tessel
