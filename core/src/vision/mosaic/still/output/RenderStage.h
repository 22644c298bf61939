#pragma once

#include <span>
#include <string>

#include "core/src/vision/mosaic/still/input/ImageSet.h"
#include "core/src/vision/mosaic/still/input/MosaicCache.h"
#include "core/src/vision/mosaic/still/stage/StageContext.h"

namespace quarnel::vision::sim {

struct RenderSettings {
    std::string mosaicFolder;
    StillImageMosaicker::RenderTypeEnum renderType = StillImageMosaicker::NO_RENDERING;
    /// At 1, the most finely resolved part of any image keeps its resolution.
    double scaleFactor = 0.25;
    bool autoLevelAdjustment = false;
    /// Also renders each image alone, under its own file name.
    bool writeOrthoImages = false;
};

/// The body of the stage `RENDER_MOSAICS`. It creates the folder, and goes on after a cluster that
/// fails. There is one of `keys` for each image; `geodesy` may be null.
Result renderMosaics(const ImageSet& images, std::span<const ImageKeys> keys,
                     std::span<const Cluster> clusters, const RenderSettings& settings,
                     const MosaicCache& cache, const gis::Geodesy* geodesy, StageContext& context);

}  // namespace quarnel::vision::sim
