#pragma once

#include <optional>
#include <vector>

#include "core/src/vision/mosaic/still/job/MosaicJob.h"

namespace quarnel::vision::sim {

/// Tells which cameras of an orthorectified cluster their tie points leave open: an islet looks
/// alike from far apart, if the camera is turned towards it.
class LooseCameras {
public:
    LooseCameras(const MosaicJob& job, const Cluster& cluster);

    /// The camera at that place in the cluster, moved to `centre` and turned to see its tie points
    /// where it did; nothing if they then have a median error of `tolerance` image widths or more.
    /// It goes by those that it shares with cameras that are `held`.
    std::optional<tnl_matrix_3x4> moveCamera(const ClusterGeometry& geometry, std::size_t place,
                                             const tnl_vector_3& centre,
                                             const std::vector<bool>& held, double tolerance) const;

private:
    const ImageSize& _frame;
    std::vector<MatchedPair> _pairs;
};

}  // namespace quarnel::vision::sim
