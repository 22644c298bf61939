/*
 * Finds GTOPO30 tiles, which cover the earth in four bands of large rectangles. getTile picks the
 * band from the latitude and the tile from the longitude, then derives the file name and the
 * sample positions from the band table, as the files have no header to read. holdsTiles tries the
 * names of all tiles in the same table.
 */
#include "quarnel/gis/GTOPO30.h"

#include "core/src/gis/elevation/Cell.h"
#include "core/src/gis/elevation/Tile.h"

namespace quarnel::gis {
namespace {

// GTOPO30: bands of tiles without headers, whose samples are at the centres of 30-second squares.

constexpr TileFormat kGtopoFormat{.voidValue = GTOPO30::OCEAN_AREA, .voidIsOcean = true};
constexpr int kGtopoSamplesPerDegree = 120;

struct GtopoBand {
    int north;
    int height;
    int tileWidth;

    std::string fileName(int west) const {
        // Zero counts as west here, unlike in longitudeName: the southernmost band has a tile
        // W000S60.DEM.
        return degreesName(west > 0 ? 'E' : 'W', west, 3) + latitudeName(north) + ".DEM";
    }
};

constexpr GtopoBand kGtopoBands[] = {{90, 50, 40}, {40, 50, 40}, {-10, 50, 40}, {-60, 30, 60}};

// The bands are ordered from the north, so the last one whose northern edge is not below the
// latitude is the right one. Latitude 40 falls into the second band.
const GtopoBand& gtopoBandOf(double latitude) {
    const GtopoBand* found = kGtopoBands;
    for (const GtopoBand& band : kGtopoBands) {
        if (latitude <= band.north) found = &band;
    }
    return *found;
}

}  // namespace

GTOPO30* GTOPO30::clone() const {
    return new GTOPO30(*this);
}

bool GTOPO30::holdsTiles(const std::string& directory) const {
    for (const GtopoBand& band : kGtopoBands) {
        for (int west = -180; west < 180; west += band.tileWidth) {
            if (openTileFile(directory + '/' + band.fileName(west))) return true;
        }
    }
    return false;
}

Tile GTOPO30::getTile(double latitude, double longitude) const {
    const GtopoBand& band = gtopoBandOf(latitude);
    const int fromAntimeridian = Cell(latitude, longitude).west + 180;
    // Integer division rounds down to a tile's edge: longitude 7.5 is 187 degrees from the
    // antimeridian, 187 / 40 * 40 = 160, and the tile starts at -20. Cell's limit of 179 keeps
    // longitude 180 in the last tile.
    const int west = fromAntimeridian / band.tileWidth * band.tileWidth - 180;
    files::File file = openTileFile(_directory + '/' + band.fileName(west));
    if (!file) return nullptr;

    constexpr double kHalfSample = 0.5 / kGtopoSamplesPerDegree;
    const GeoBox area(band.north, west, band.north - band.height, west + band.tileWidth);
    // Samples lie half a spacing inside the edges, so tiles share none and the counts need no
    // extra one: 50 by 40 degrees make 6000 rows of 4800.
    const TileLattice lattice{area.north - kHalfSample,
                              area.west + kHalfSample,
                              band.height * kGtopoSamplesPerDegree,
                              band.tileWidth * kGtopoSamplesPerDegree,
                              kGtopoSamplesPerDegree,
                              kGtopoSamplesPerDegree};
    return std::make_shared<TileStruct>(kGtopoFormat, lattice, area, std::move(file));
}

}  // namespace quarnel::gis
