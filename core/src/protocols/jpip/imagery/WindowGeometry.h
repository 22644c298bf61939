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

/// A sample depends on coefficients that lie up to so many samples away, at each resolution but the
/// lowest. This is the longer filter's reach, 4, and as much again from the resolutions above.
inline constexpr int kReach = 8;
/// The same at the lowest resolution, whose samples come straight from coefficients.
inline constexpr int kLowestReach = kReach / 2;

/// The part of a tile-component that is decoded for the window, at full resolution: what the window
/// shows of it, and around that whatever the wavelet filters reach.
Area shareOfTile(const WindowGeometry& window, const MainHeader& main, const TilePartHeader& tile);

}  // namespace quarnel::protocols::jpip
