#pragma once

#include <vector>

namespace quarnel::gis {

/// In degrees, with west <= east: across the antimeridian, one of them is beyond 180.
struct GeoBox {
    double north;
    double west;
    double south;
    double east;
};

/// Samples as the files have them, in rows from the north, each from the west.
struct ElevationGrid {
    std::vector<short> samples;
    unsigned int columns = 0;
    double north = 0;
    double west = 0;
    double latitudeSpacing = 0;
    double longitudeSpacing = 0;
    /// Some tiles are coarser than the grid, so a void may only be a place between their samples.
    bool hasGaps = false;

    std::size_t rows() const { return columns ? samples.size() / columns : 0; }
    double south() const { return north - (rows() - 1.0) * latitudeSpacing; }
    double east() const { return west + (columns - 1.0) * longitudeSpacing; }
};

}  // namespace quarnel::gis
