#pragma once

#include <optional>

#include "core/src/protocols/jpip/imagery/CachedCodeStream.h"
#include "quarnel/protocols/jpip/Connection.h"

namespace quarnel::protocols::jpip {

/// Where a view window lies in a codestream.
struct WindowGeometry {
    unsigned int reduction;  ///< How many of the highest resolution levels are left out.
    Area samples;            ///< In each component, at that resolution.
    Area tiles;              ///< Columns and rows.
};

/// Picks the largest resolution that is no wider or no higher than `fullSize`, and carries the
/// window there. Nothing when it is empty, or when the components differ in their sub-sampling.
std::optional<WindowGeometry> locateWindow(const MainHeader& main, const Size& fullSize,
                                           const ViewWindow& window);

/// The part of a tile-component that is decoded for the window: at full resolution, and if the tile
/// allows, large enough to have a sample at the lowest.
Area shareOfTile(const WindowGeometry& window, const MainHeader& main, const TilePartHeader& tile);

}  // namespace quarnel::protocols::jpip
