#pragma once

#include <vector>

#include "core/src/vision/mosaic/video/layout/LayoutGeometry.h"

// How a mosaic is cut to size. `limit` is the largest area of a tile, in pixels, and is positive.
namespace Tarrow {

/// Close to the largest scale, up to 1, at which `box` is one tile.
double AutomaticScale(const Box& box, double limit);

/// Halves the box along its longer side, again and again, until the parts are small enough.
/// Neighbours share their edge. Empty for a box that is not finite, or absurdly large.
std::vector<Box> SplitIntoTiles(const Box& box, double limit);

/// The part of a mosaic's extent that one of its tiles covers.
GeoBounds TileExtent(const Box& tile, const Box& mosaic, const GeoBounds& extent);

}  // namespace Tarrow
