#pragma once

#include "core/src/vision/mosaic/still/targets/RenderTarget.h"

namespace quarnel::vision::sim {

/// Writes each tile as "Tile_<column>_<row>.tif", with a ".kml" beside it, into the folder that
/// the base path names. Without an extent their boxes are 0.
class RenderTargetGeoTIFFs : public RenderTarget {
public:
    using RenderTarget::RenderTarget;

    bool writeTile(const tic_image_base& tile, int x, int y) override;
    bool finish() override { return true; }
};

}  // namespace quarnel::vision::sim
