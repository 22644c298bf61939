#include "core/src/gis/elevation/TileMosaic.h"

#include <numeric>

#include "core/src/gis/coordinates/Angles.h"

namespace quarnel::gis {
namespace {

/// A position within this share of a spacing from a sample is at the sample.
constexpr double kTolerance = 1e-6;
/// Degrees that take a point off the border between two tiles, well within that tolerance.
constexpr double kNudge = 1e-10;

int indexAtOrBefore(double position) {
    return static_cast<int>(std::floor(position + kTolerance));
}
int indexAtOrAfter(double position) {
    return static_cast<int>(std::ceil(position - kTolerance));
}

struct PlacedTile {
    /// A point that opens it.
    double latitude;
    double longitude;
    /// With longitudes that run on past the antimeridian, as those of the box do.
    TileLattice lattice;
    const TileFormat* format;
};

/// The tiles under `box`, from the north-west; none if one is missing.
std::vector<PlacedTile> survey(const GeoBox& box, const TileOpener& open) {
    std::vector<PlacedTile> tiles;
    double latitude = std::max(box.north - kNudge, box.south);
    double west = std::min(box.west + kNudge, box.east);
    double longitude = west;
    while (latitude >= -90) {
        const double wrapped = wrapTo180(longitude);
        const auto tile = open(latitude, wrapped);
        if (!tile) return {};
        TileLattice lattice = tile->lattice;
        lattice.west += std::round(longitude - wrapped);
        if (tiles.empty()) {
            // Further south the tiles may be cut elsewhere, and must still have the first column.
            const int column =
                std::max(indexAtOrBefore((west - lattice.west) * lattice.columnsPerDegree), 0);
            west = lattice.west + static_cast<double>(column) / lattice.columnsPerDegree + kNudge;
        }
        tiles.push_back({latitude, wrapped, lattice, &tile->format});

        if (indexAtOrAfter((box.east - lattice.east()) * lattice.columnsPerDegree) > 0) {
            longitude = lattice.east() + 1.0 / lattice.columnsPerDegree;
        } else if (indexAtOrAfter((lattice.south() - box.south) * lattice.rowsPerDegree) > 0) {
            latitude = lattice.south() - 1.0 / lattice.rowsPerDegree;
            longitude = west;
        } else {
            break;
        }
    }
    return tiles;
}

/// One direction of the grid, counted in samples from the first tile's first.
struct Axis {
    int perDegree = 1;
    IndexRange range{};

    /// Where a tile meets the grid along this axis.
    struct Overlap {
        IndexRange samples;    ///< Of the tile.
        std::ptrdiff_t first;  ///< The place of the first of them in the grid.
        std::ptrdiff_t step;
    };

    void span(double fromDegrees, double toDegrees) {
        range.last = std::max(indexAtOrAfter(toDegrees * perDegree), 0);
        range.first = std::clamp(indexAtOrBefore(fromDegrees * perDegree), 0, range.last);
    }

    Overlap overlap(double tileStartDegrees, int tileSamples, int tilePerDegree) const {
        const int step = perDegree / tilePerDegree;
        const double start = std::round(tileStartDegrees * perDegree);
        const IndexRange samples{
            std::max(indexAtOrAfter((range.first - start) / step), 0),
            std::min(indexAtOrBefore((range.last - start) / step), tileSamples - 1)};
        return {samples, static_cast<int>(start) + samples.first * step - range.first, step};
    }
};

}  // namespace

bool readMosaic(ElevationGrid& grid, const GeoBox& box, const TileOpener& open, bool voidAsZero) {
    const std::vector<PlacedTile> tiles = survey(box, open);
    if (tiles.empty()) return false;
    const TileFormat& format = *tiles.front().format;
    const TileLattice& origin = tiles.front().lattice;

    Axis down, right;
    grid.hasGaps = false;
    for (const PlacedTile& tile : tiles) {
        down.perDegree = std::lcm(down.perDegree, tile.lattice.rowsPerDegree);
        right.perDegree = std::lcm(right.perDegree, tile.lattice.columnsPerDegree);
        grid.hasGaps = grid.hasGaps || tile.lattice.rowsPerDegree != origin.rowsPerDegree ||
                       tile.lattice.columnsPerDegree != origin.columnsPerDegree;
    }
    if (grid.hasGaps && !format.allowsGaps) return false;
    down.span(origin.north - box.north,
              origin.north - std::max(box.south, tiles.back().lattice.south()));
    right.span(box.west - origin.west, box.east - origin.west);

    const std::ptrdiff_t width = right.range.size();
    grid.samples.assign(down.range.size() * width, format.voidValue);
    grid.columns = static_cast<unsigned int>(width);
    grid.latitudeSpacing = 1.0 / down.perDegree;
    grid.longitudeSpacing = 1.0 / right.perDegree;
    grid.north = origin.north - static_cast<double>(down.range.first) / down.perDegree;
    grid.west = wrapTo180(origin.west + static_cast<double>(right.range.first) / right.perDegree);

    for (const PlacedTile& placed : tiles) {
        const TileLattice& lattice = placed.lattice;
        const auto rows =
            down.overlap(origin.north - lattice.north, lattice.rows, lattice.rowsPerDegree);
        const auto columns =
            right.overlap(lattice.west - origin.west, lattice.columns, lattice.columnsPerDegree);
        if (rows.samples.size() <= 0 || columns.samples.size() <= 0) continue;

        const auto tile = open(placed.latitude, placed.longitude);
        if (!tile) return false;
        const bool complete = tile->read(rows.samples, columns.samples,
                                         &grid.samples[rows.first * width + columns.first],
                                         rows.step * width, columns.step, voidAsZero);
        if (!complete && !format.allowsGaps) return false;
    }
    return true;
}

}  // namespace quarnel::gis
