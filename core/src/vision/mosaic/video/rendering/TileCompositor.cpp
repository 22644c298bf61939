/*
 * Warps frames into one tile of a mosaic and blends them there by weight. The footprint of a frame
 * bounds the pixels it may touch, which also lets a caller skip frames that miss the tile. `add`
 * moves the homography to the tile's own origin, splits the frame into bands and hands both to the
 * blender. `finish` then composes the tile from what the blender has gathered.
 */
#include "core/src/vision/mosaic/video/rendering/TileCompositor.h"

namespace Tarrow {
namespace {

namespace blending = quarnel::vision::mosaic;

constexpr int kBandLevels = 4;

tic_rectangle<int> pixelsOf(const Box& tile) {
    return {0, 0, tic_truncate(tile.width() + 1), tic_truncate(tile.height() + 1)};
}

Homography intoTile(const Box& tile, const Homography& frameToMosaic) {
    return scaleAndShift(1, -tile.x0, -tile.y0) * frameToMosaic;
}

}  // namespace

tic_grey_image FrameWeights(tic_ipp_size frameSize, const tic_grey_image& mask) {
    constexpr int kAtEdge = 11, kAtCentre = 254;
    // The last argument is the rise from edge to centre, 254 - 11 = 243.
    tic_grey_image weights = blending::makeCentreWeights(frameSize.width, frameSize.height, kAtEdge,
                                                         kAtCentre - kAtEdge);
    if (mask.empty()) return weights;
    for (int y = 0; y < weights.height(); ++y) {
        for (int x = 0; x < weights.width(); ++x) {
            if (mask(x, y) == 0) weights(x, y) = 0;
        }
    }
    return weights;
}

tic_rectangle<int> FootprintInTile(const Box& tile, const Homography& frameToMosaic,
                                   const FrameRect& activeArea) {
    const Box box = tic_rectangle_bounding_box(tic_rectangle_to_double(activeArea),
                                               intoTile(tile, frameToMosaic));
    // Widens the box to whole pixels: 10.6 to 20.3 becomes 9 to 22. Truncation goes towards zero,
    // so the margin of -1 is what takes -0.5 outwards, to -1.
    const auto edge = [](double v, int margin) { return tic_truncate(std::trunc(v) + margin); };
    return tic_rectangle<int>::shared_area(
        {edge(box.x0, -1), edge(box.y0, -1), edge(box.x1, 2), edge(box.y1, 2)}, pixelsOf(tile));
}

// The blender is built from `_tile`, so `_tile` has to stay declared before it.
TileCompositor::TileCompositor(const Box& tile, const FrameRect& activeArea)
    : _box(tile),
      _activeArea(activeArea),
      _tile(pixelsOf(tile).width(), pixelsOf(tile).height()),
      _blender(_tile) {}

void TileCompositor::add(const tic_colour_image& frame, const tic_grey_image& weights,
                         const Homography& frameToMosaic) {
    const Homography H = intoTile(_box, frameToMosaic);
    imagecore::Projection projection;
    // A homography is defined up to a factor, so this sets its last element to 1 and leaves the
    // map as it was.
    Homography::Map(projection.data()) = H / H(2, 2);
    _bands = blending::splitBands(frame, kBandLevels, std::move(_bands));
    const imagecore::WarpResult result = _blender.add(
        _bands, weights, _activeArea, FootprintInTile(_box, frameToMosaic, _activeArea), projection,
        imagecore::Interpolation::Linear);
    if (result != imagecore::WarpResult::Done) {
        throw tic_ipp_exception("error : a frame cannot be warped into the mosaic");
    }
}

const tic_colour_image& TileCompositor::finish() {
    _blender.compose(_tile.bounds());
    return _tile;
}

}  // namespace Tarrow
