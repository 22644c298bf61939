#pragma once

#include "core/src/vision/mosaic/still/targets/RenderTarget.h"

namespace quarnel::vision::sim {

/// Gathers the whole mosaic in memory and writes it to the base path plus ".tif". With an extent
/// that is a GeoTIFF, and has a ".kml" beside it.
class RenderTargetSimpleKML : public RenderTarget {
public:
    using RenderTarget::RenderTarget;

    /// Refuses more than 2^31 pixels.
    bool allocate(int width, int height, PixelFormat format) override;
    bool writeTile(const tic_image_base& tile, int x, int y) override;
    bool finish() override;

private:
    tic_image_base _mosaic;
};

}  // namespace quarnel::vision::sim
