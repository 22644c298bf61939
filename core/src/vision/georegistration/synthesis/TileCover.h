#pragma once

#include <vector>

#include "quarnel/gis/FourCorners.h"
#include "quarnel/gis/maps/MapClient.h"

namespace quarnel::vision {

/// The tiles under a complete footprint or close to it, at the level that suits an image of `size`.
std::vector<gis::TileTag> tilesUnder(const gis::FourCorners& footprint,
                                     const gis::MapClient& mapClient, const Size& size);

}  // namespace quarnel::vision
