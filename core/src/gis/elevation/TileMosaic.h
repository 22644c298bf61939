#pragma once

#include <functional>
#include <memory>

#include "core/src/gis/elevation/Tile.h"

namespace quarnel::gis {

using TileOpener =
    std::function<std::shared_ptr<const TileStruct>(double latitude, double longitude)>;

/// Joins the tiles under `box` into the smallest grid around it, with one file open at a time.
bool readMosaic(ElevationGrid& grid, const GeoBox& box, const TileOpener& open, bool voidAsZero);

}  // namespace quarnel::gis
