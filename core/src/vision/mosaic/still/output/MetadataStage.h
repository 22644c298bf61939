#pragma once

#include <span>
#include <string>

#include "core/src/vision/mosaic/still/input/ImageSet.h"
#include "core/src/vision/mosaic/still/stage/Cluster.h"
#include "core/src/vision/mosaic/still/stage/StageContext.h"

namespace quarnel::vision::sim {

/// The body of the stage `WRITE_METADATA`: one document in `xmlFolder`, which is created, for each
/// image of a cluster. A file that cannot be written, or whose name an earlier image has taken, is
/// logged and fails the stage once the others are written. `geodesy` may be null.
Result writeMetadata(const ImageSet& images, std::span<const Cluster> clusters,
                     const std::string& xmlFolder, const gis::Geodesy* geodesy,
                     StageContext& context);

}  // namespace quarnel::vision::sim
