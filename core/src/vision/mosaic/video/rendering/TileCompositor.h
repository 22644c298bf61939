#pragma once

#include "core/src/vision/mosaic/TwoBandBlender.h"
#include "core/src/vision/mosaic/video/layout/LayoutGeometry.h"

namespace Tarrow {

/// How much each pixel of a frame counts: most at its centre, and nothing where the mask is 0. The
/// mask is empty, or at least as large as the frame.
tic_grey_image FrameWeights(tic_ipp_size frameSize, const tic_grey_image& mask);

/// The pixels of `tile` that a frame may reach; not valid when there are none.
tic_rectangle<int> FootprintInTile(const Box& tile, const Homography& frameToMosaic,
                                   const FrameRect& activeArea);

/// Blends frames into one tile, which is one pixel wider and higher than its box.
class TileCompositor {
public:
    TileCompositor(const Box& tile, const FrameRect& activeArea);

    /// Throws `tic_ipp_exception` for a singular homography.
    void add(const tic_colour_image& frame, const tic_grey_image& weights,
             const Homography& frameToMosaic);
    /// Call once. Black where no frame has reached.
    const tic_colour_image& finish();

private:
    Box _box;
    FrameRect _activeArea;
    tic_colour_image _tile;
    quarnel::vision::mosaic::TwoBandBlender<tic_colour_image> _blender;
    quarnel::vision::mosaic::Bands<tic_colour_image> _bands;  ///< Kept for their memory.
};

}  // namespace Tarrow
