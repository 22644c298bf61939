#pragma once

#include <vector>

#include "core/src/vision/mosaic/still/job/MosaicJob.h"

// Places the images of a cluster by the shifts and turns between them, for the adjustment to start
// from. Both functions throw tnl_exception when the tie points of a pair determine no transform.
namespace quarnel::vision::sim {

/// Takes back the acceptance of pairs that the others contradict. Where the ground repeats itself,
/// many pairs may be wrong, and bend the alignment until the right ones look no better. So all
/// count less, the worse they fit: first the positions, and then ever more strictly each other. The
/// cluster may fall apart. Returns those pairs.
std::vector<MatchedPair> dropLookAlikes(MosaicJob& job, const StageLog& log,
                                        const Cluster& cluster);

/// From the mosaic to normalised coordinates.
std::vector<tnl_matrix_3x3> alignCluster(const MosaicJob& job, const Cluster& cluster);

}  // namespace quarnel::vision::sim
