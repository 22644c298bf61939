/*
 * Picks a scale for a mosaic, cuts the mosaic into tiles and works out the ground that a tile
 * covers. It computes with boxes alone and touches no image. The box is checked before the
 * recursion starts, because the halving needs finite sides and a sensible limit to come to an end.
 */
#include "core/src/vision/mosaic/video/rendering/Tiling.h"

#include <cmath>

namespace Tarrow {
namespace {

constexpr double kLongestSide = 1 << 22;
constexpr double kMostTiles = 1 << 20;

void split(const Box& box, double limit, std::vector<Box>& tiles) {
    // With a limit of 2,000,000, a box of 3000 x 2000 is halved to 1500 x 2000 and then to 1500 x
    // 1000, which gives four tiles.
    if (box.width() * box.height() <= limit) return tiles.push_back(box);
    Box first = box, second = box;
    if (box.width() > box.height()) {
        first.x1 = second.x0 = (box.x0 + box.x1) / 2;
    } else {
        first.y1 = second.y0 = (box.y0 + box.y1) / 2;
    }
    split(first, limit, tiles);
    split(second, limit, tiles);
}

}  // namespace

// Bisects between 0 and 1, trying 1 first, and does not settle on a scale whose area exceeds the
// limit. For 4000 x 3000 and a limit of 3,000,000, scale 1 gives 12,000,000, and 0.5 then fits
// exactly.
double AutomaticScale(const Box& box, double limit) {
    double scale = 1, low = 0, high = 1;
    while (true) {
        const double area = (scale * box.width()) * (scale * box.height());
        if (area > limit) {
            high = scale;
        } else if (area / limit > 0.999 || high - scale < 0.0001) {
            return scale;
        } else {
            low = scale;
        }
        scale = (low + high) / 2;
    }
}

std::vector<Box> SplitIntoTiles(const Box& box, double limit) {
    // Far from the origin, a midpoint could not be told from the ends.
    constexpr double kReach = 1e12;
    // Phrased so that a NaN fails the comparisons and yields no tiles.
    const bool isSane = std::abs(box.x0) < kReach && std::abs(box.y0) < kReach &&
                        box.width() <= kLongestSide && box.height() <= kLongestSide &&
                        box.width() * box.height() <= kMostTiles * limit && limit >= 1;
    std::vector<Box> tiles;
    if (isSane) split(box, limit, tiles);
    return tiles;
}

GeoBounds TileExtent(const Box& tile, const Box& mosaic, const GeoBounds& extent) {
    const auto latitude = [&](double y) {
        return std::lerp(extent.north, extent.south, (y - mosaic.y0) / mosaic.height());
    };
    const auto longitude = [&](double x) {
        return std::lerp(extent.west, extent.east, (x - mosaic.x0) / mosaic.width());
    };
    return {latitude(tile.y0), latitude(tile.y1), longitude(tile.x0), longitude(tile.x1)};
}

}  // namespace Tarrow
