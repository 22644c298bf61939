#pragma once

#include <vector>

#include "core/src/vision/mosaic/still/job/MosaicJob.h"

namespace quarnel::vision::sim {

/// The body of the stage `OPTIMIZE_CLUSTERS`. It forms the clusters, and gives each its
/// homographies and its radial coefficient. One whose adjustment breaks down is logged and left
/// out.
Result optimizeClusters(MosaicJob& job);

/// Makes the homographies, of images of that size, start from the frame of the image in which their
/// footprints differ least in area. Returns that image's place.
int chooseReferenceFrame(std::vector<tnl_matrix_3x3>& homographies, double width, double height);

}  // namespace quarnel::vision::sim
