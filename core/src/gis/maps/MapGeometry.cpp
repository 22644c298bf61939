// The geometry of MapClient: the Mercator pyramid, image sizes and reference systems.

#include <algorithm>
#include <cmath>
#include <functional>

#include "core/src/gis/coordinates/Angles.h"
#include "core/src/gis/maps/Bounds.h"
#include "quarnel/gis/DigitalElevationModel.h"
#include "quarnel/gis/Geodesy.h"
#include "quarnel/gis/maps/MapClient.h"

namespace quarnel::gis {
namespace {

/// How much coarser than wanted a level may be.
constexpr double kLevelTolerance = 1.25;
// `computeCoveringTileSet` leaves the list empty when a box would need more than these 16,777,216
// tiles.
constexpr double kMostCoveringTiles = 1 << 24;
/// Far outside the world at any level, and small enough for a difference to fit an `int`.
constexpr double kLargestIndex = 1e9;

/// By `MapClient::DatumEnum`.
constexpr const char* kGeographicCodes[] = {"EPSG:4322", "EPSG:4326", "EPSG:4269", "EPSG:4277"};

// The result is in radians and grows steeply near the poles, far past the pi that marks the edge
// of the square world. A caller that needs a bounded value has to clamp it.
double mercator(double latitude) {
    return std::asinh(std::tan(toRadians(latitude)));
}

double inverseMercator(double radians) {
    return toDegrees(std::atan(std::sinh(radians)));
}

double timesPowerOfTwo(double value, unsigned int level) {
    return value * std::exp2(level);
}

// Rounds to the nearest whole pixel, so 2.5 pixels give 3 and less than half a pixel gives 0. The
// count stays a double so that it can be compared with a limit before any narrowing cast.
double countPixels(double length, double resolution) {
    return std::floor(length / resolution + 0.5);
}

/// Bounds run eastwards from their first corner, if need be across the antimeridian.
bool crossesAntimeridian(const MapClient::GeoBounds& bounds) {
    // From 170 to -170 the difference is 340, so the box crosses. From 10 to -10 it is only 20,
    // which is taken as an ordinary box with its corners swapped.
    return bounds.first.getLongitude() - bounds.second.getLongitude() > 180;
}

/// Where a Mercator pixel is largest.
double latitudeNearestEquator(const MapClient::GeoBounds& bounds) {
    // Clamping the equator into the range of latitudes gives the nearest one: 10 to 50 yields 10,
    // and -20 to 30 yields 0.
    const double first = bounds.first.getLatitude(), second = bounds.second.getLatitude();
    return std::clamp(0.0, std::min(first, second), std::max(first, second));
}

}  // namespace

// ---- The projection ----

double MapClient::latitudeToNormalizedMercator(double latitude) {
    // The outer clamp cuts the world off at about 85.05 degrees north and south, where the
    // Mercator value reaches pi and the map becomes square.
    return std::clamp(mercator(std::clamp(latitude, -90.0, 90.0)) / Math::PI, -1.0, 1.0);
}

double MapClient::longitudeToNormalizedMercator(double longitude) {
    return longitude / 180;
}

double MapClient::normalizedMercatorToLatitude(double y) {
    return inverseMercator(y * Math::PI);
}

double MapClient::normalizedMercatorToLongitude(double x) {
    return x * 180;
}

double MapClient::latitudeToPixels(double latitude, double pixelsPerDegree) {
    // Converting the Mercator radians back to degrees lets one scale serve both axes. Unlike the
    // normalized form, nothing is clamped here.
    return toDegrees(mercator(latitude)) * pixelsPerDegree;
}

double MapClient::pixelsToLatitude(double pixels, double pixelsPerDegree) {
    return inverseMercator(toRadians(pixels / pixelsPerDegree));
}

int MapClient::lowerBound(double value) {
    // The cast truncates towards zero, so a negative value is first moved down by one: -0.5
    // becomes -1.5 and then -1. An exact negative integer lands one lower, -2.0 giving -3, so a
    // range may start one tile early.
    const double shifted = value >= 0 ? value : value - 1;
    // The limits come before the cast because converting a double outside the range of `int` is
    // undefined. `fmax` also drops a NaN in favour of the lower limit.
    return static_cast<int>(std::fmin(std::fmax(shifted, -kLargestIndex), kLargestIndex));
}

// ---- Levels ----

double MapClient::getPixelsPerDegreeLongitude(unsigned int level) const {
    // At level 0 the full 360 degrees span one native tile, and each level doubles the pixels.
    return timesPowerOfTwo(_nativeTileSize / 360.0, level);
}

double MapClient::getUnitsPerPixel(unsigned int level) const {
    // The normalized world runs from -1 to 1, hence the 2. With native tiles of 256 pixels, level
    // 0 has 2 / 256 = 0.0078125 units per pixel.
    return 2 / timesPowerOfTwo(_nativeTileSize, level);
}

double MapClient::getUnitsPerTile(unsigned int level) const {
    // The scale follows the native tile size while the extent follows the size in use. Where both
    // are equal, level 1 gives an extent of 1, so each axis has two tiles, -1 and 0.
    return 2.0 * _tileSize / timesPowerOfTwo(_nativeTileSize, level);
}

double MapClient::calculateResolution(unsigned int level, double latitude) const {
    // Metres per degree over pixels per degree. A degree of longitude shortens towards the poles,
    // so the same level is finer there.
    return Geodesy::getLongitudeDegreeLength(latitude) / getPixelsPerDegreeLongitude(level);
}

unsigned int MapClient::calculateLevel(double metresPerPixel, double latitude) const {
    return findLevel(calculateResolution(0, latitude), metresPerPixel);
}

unsigned int MapClient::calculateLevel(double unitsPerPixel) const {
    return findLevel(getUnitsPerPixel(0), unitsPerPixel);
}

unsigned int MapClient::findLevel(double pixelSizeAtLevel0, double wantedPixelSize) const {
    unsigned int level = 0;
    // Each level halves the pixel. Starting at 100 with 40 wanted, the limit is 50, so one step is
    // enough and level 1 is accepted although slightly coarse. With 30 wanted the limit is 37.5,
    // and level 2 with a size of 25 is reached. A wanted size of zero runs on to
    // `_maximumTileLevel`.
    for (double size = pixelSizeAtLevel0;
         size > kLevelTolerance * wantedPixelSize && level < _maximumTileLevel; size /= 2) {
        ++level;
    }
    return level;
}

// ---- Tiles ----

void MapClient::getTileMercatorBounds(double& minimumX, double& minimumY, double& maximumX,
                                      double& maximumY, const TileTag& tile) const {
    const double extent = getUnitsPerTile(tile.getLevel());
    // Indexes count from the point where the equator meets the prime meridian, not from a corner
    // of the world. Tile 0 starts at 0, and tile -1 ends there.
    minimumX = tile.getLongitudeIndex() * extent;
    minimumY = tile.getLatitudeIndex() * extent;
    maximumX = minimumX + extent;
    maximumY = minimumY + extent;
}

void MapClient::getTileBounds(double& north, double& south, double& west, double& east,
                              const TileTag& tile) const {
    double left, bottom, right, top;
    getTileMercatorBounds(left, bottom, right, top, tile);
    north = normalizedMercatorToLatitude(top);
    south = normalizedMercatorToLatitude(bottom);
    west = normalizedMercatorToLongitude(left);
    east = normalizedMercatorToLongitude(right);
}

bool MapClient::isValidTile(const TileTag& tile) const {
    double left, bottom, right, top;
    getTileMercatorBounds(left, bottom, right, top, tile);
    // A tile must lie wholly inside the world. When the tile size equals the native one, level 0
    // has an extent of 2, so no index fits and the first valid tiles are at level 1.
    return std::min(left, bottom) >= -1 && std::max(right, top) <= 1;
}

GeoCoordinate MapClient::getCenter(const TileTag& tile) const {
    const double extent = getUnitsPerTile(tile.getLevel());
    // The middle is taken in Mercator units, since latitude is not linear in them. A tile from 0
    // to 1 has its centre at 0.5, which is about 66.5 degrees and not half of 85.05.
    return {normalizedMercatorToLatitude((tile.getLatitudeIndex() + 0.5) * extent),
            normalizedMercatorToLongitude((tile.getLongitudeIndex() + 0.5) * extent)};
}

void MapClient::computeCoveringTileSet(std::vector<TileTag>& tiles, int& columns,
                                       const GeoBounds& bounds, const Size& size) const {
    const auto& [first, second] = bounds;
    const double width = first.getLongitude() - second.getLongitude();
    // Signs do not matter to `hypot`. A box from 170 to -170 has a width of 340, which becomes -20
    // and counts as 20 degrees.
    const double diagonal =
        std::hypot(longitudeToNormalizedMercator(crossesAntimeridian(bounds) ? width - 360 : width),
                   latitudeToNormalizedMercator(first.getLatitude()) -
                       latitudeToNormalizedMercator(second.getLatitude()));
    // Half the units that one pixel of the image covers, which asks for tiles about twice as fine
    // as the image needs.
    const double unitsPerPixel = 0.5 * diagonal / std::hypot(size.getWidth(), size.getHeight());
    // The type of the last argument picks the overload: an unsigned level ends up in the tiling
    // code, whereas a double would be read as metres per pixel.
    computeCoveringTileSet(tiles, columns, bounds, calculateLevel(unitsPerPixel));
}

void MapClient::computeCoveringTileSet(std::vector<TileTag>& tiles, int& columns,
                                       const GeoBounds& bounds, double metresPerPixel) const {
    // One level has to serve the whole box, so it is chosen where a pixel covers the most metres;
    // elsewhere in the box the tiles are finer than asked.
    computeCoveringTileSet(tiles, columns, bounds,
                           calculateLevel(metresPerPixel, latitudeNearestEquator(bounds)));
}

void MapClient::computeCoveringTileSet(std::vector<TileTag>& tiles, int& columns,
                                       const GeoBounds& bounds, unsigned int level) const {
    if (crossesAntimeridian(bounds)) {
        const auto& [northWest, southEast] = bounds;
        std::vector<TileTag> beyond;
        // The box is split at the antimeridian: 170 to -170 becomes 170 to 180 and -180 to -170.
        // Both calls overwrite `columns`, so it is counted again below.
        computeCoveringTileSet(tiles, columns, {northWest, {southEast.getLatitude(), 180}}, level);
        computeCoveringTileSet(beyond, columns, {{northWest.getLatitude(), -180}, southEast},
                               level);
        tiles.insert(tiles.end(), beyond.begin(), beyond.end());
        // Interleaves the two lists into rows from north to south. The sort must be stable, as it
        // keeps the western part before the eastern one and each part in its own column order.
        std::ranges::stable_sort(tiles, std::greater(), &TileTag::getLatitudeIndex);
        columns = 0;
        // The tiles of the first row give the width. An empty list never reaches `front()` and
        // leaves `columns` at 0.
        for (const TileTag& tile : tiles) {
            columns += tile.getLatitudeIndex() == tiles.front().getLatitudeIndex();
        }
        return;
    }
    computeCoveringTileSet(tiles, columns,
                           longitudeToNormalizedMercator(bounds.first.getLongitude()),
                           latitudeToNormalizedMercator(bounds.second.getLatitude()),
                           longitudeToNormalizedMercator(bounds.second.getLongitude()),
                           latitudeToNormalizedMercator(bounds.first.getLatitude()), level);
}

void MapClient::computeCoveringTileSet(std::vector<TileTag>& tiles, int& columns, double minimumX,
                                       double minimumY, double maximumX, double maximumY,
                                       double unitsPerPixel) const {
    computeCoveringTileSet(tiles, columns, minimumX, minimumY, maximumX, maximumY,
                           calculateLevel(unitsPerPixel));
}

void MapClient::computeCoveringTileSet(std::vector<TileTag>& tiles, int& columns, double minimumX,
                                       double minimumY, double maximumX, double maximumY,
                                       unsigned int level) const {
    level = std::min(level, TileTag::MAXIMUM_LEVEL);
    const double tilesPerUnit = 1 / getUnitsPerTile(level);
    // Both indexes are inclusive, and the two ends may come in either order.
    const auto indexesBetween = [&](double a, double b) {
        return std::pair(lowerBound(tilesPerUnit * std::min(a, b)),
                         lowerBound(tilesPerUnit * std::max(a, b)));
    };
    auto [left, right] = indexesBetween(minimumX, maximumX);
    auto [bottom, top] = indexesBetween(minimumY, maximumY);
    // Counted before the indexes are clamped and tiles outside the world are dropped, so this is
    // the width of the span asked for. `kLargestIndex` keeps the difference within 2e9, which an
    // `int` can hold.
    columns = right - left + 1;

    // `tilesPerUnit` is the number of tiles from the centre to the edge of the world. The margin
    // of one keeps the valid indexes inside the clamp, while a box far outside cannot make the
    // loops long.
    const int edge = lowerBound(tilesPerUnit) + 1;
    for (int* index : {&left, &right, &bottom, &top}) *index = std::clamp(*index, -edge, edge);
    tiles.clear();
    // The product is formed in doubles because it can exceed an `int`.
    if ((right - left + 1.0) * (top - bottom + 1.0) > kMostCoveringTiles) return;
    // Rows run from north to south and columns from west to east, the order that the sort for
    // split boxes restores.
    for (int row = top; row >= bottom; --row) {
        for (int column = left; column <= right; ++column) {
            if (const TileTag tile(row, column, level); isValidTile(tile)) tiles.push_back(tile);
        }
    }
}

void MapClient::computeElevationGrid(Matrix<float>& grid, const TileTag& tile,
                                     DigitalElevationModel& model) {
    constexpr unsigned int kSamples = DEFAULT_ELEVATION_GRID_SIZE;
    // When the grid cannot be sized, no elevation is read.
    if (!grid.setToZeros(kSamples, kSamples)) return;
    double left, bottom, right, top;
    getTileMercatorBounds(left, bottom, right, top, tile);
    for (unsigned int row = 0; row < kSamples; ++row) {
        // Dividing by one less than the number of samples puts the first and last exactly on the
        // tile's edges, so neighbouring tiles sample the same points along a shared edge. Row 0 is
        // the northern edge. The steps are even in Mercator units, not in degrees.
        const double y = std::lerp(top, bottom, row / (kSamples - 1.0));
        for (unsigned int column = 0; column < kSamples; ++column) {
            const double x = std::lerp(left, right, column / (kSamples - 1.0));
            grid(row, column) = static_cast<float>(model.getElevation(
                normalizedMercatorToLatitude(y), normalizedMercatorToLongitude(x), true));
        }
    }
}

// ---- Maps ----

GeoCoordinate MapClient::getCenter(const GeoBounds& bounds) const {
    return {(bounds.first.getLatitude() + bounds.second.getLatitude()) / 2,
            (bounds.first.getLongitude() + bounds.second.getLongitude()) / 2};
}

GeoCoordinate MapClient::getCenter(const UTMBounds& bounds) const {
    // The midpoint takes its zone and hemisphere from the first corner, so both corners should
    // belong to the same zone.
    const auto& [first, second] = bounds;
    return Geodesy::convertUTMtoGeodetic({first.getZone(), first.getHemisphere(),
                                          (first.getEasting() + second.getEasting()) / 2,
                                          (first.getNorthing() + second.getNorthing()) / 2});
}

bool MapClient::calculateImageSize(Size& size, double& resolution, double width,
                                   double height) const {
    const unsigned int widest = _maximumImageSize.getWidth();
    const unsigned int highest = _maximumImageSize.getHeight();
    // Written as a negated test so that a NaN is refused too. Zero limits are refused before
    // anything is divided by them.
    if (!(resolution > 0 && width > 0 && height > 0) || widest == 0 || highest == 0) return false;
    // `resolution` is also an output and only ever gets coarser. For 1000 by 500 metres at 1 metre
    // per pixel and a limit of 400 by 400, the width forces 2.5, the height then needs 200 pixels,
    // and the size is 400 by 200.
    if (countPixels(width, resolution) > widest) resolution = width / widest;
    if (countPixels(height, resolution) > highest) resolution = height / highest;
    size.set(static_cast<unsigned int>(countPixels(width, resolution)),
             static_cast<unsigned int>(countPixels(height, resolution)));
    return true;
}

bool MapClient::calculateImageSize(Size& size, double& resolution, const GeoBounds& bounds) const {
    // A difference that is not positive gains a full period: from 170 to -170 it is -340, which
    // becomes 20 degrees. Equal longitudes therefore mean the whole circle.
    const auto span = [](double difference, double period) {
        return difference > 0 ? difference : difference + period;
    };
    const double across = span(bounds.second.getLongitude() - bounds.first.getLongitude(), 360);
    const double down = span(bounds.first.getLatitude() - bounds.second.getLatitude(), 180);
    // Both degree lengths are taken at the middle latitude, so the size in metres is an
    // approximation for a tall box.
    const double latitude = getCenter(bounds).getLatitude();
    return calculateImageSize(size, resolution,
                              Geodesy::getLongitudeDegreeLength(latitude) * across,
                              Geodesy::getLatitudeDegreeLength(latitude) * down);
}

bool MapClient::getEPSGCode(std::string& code, const UTMCoordinate* corner) const {
    if (!hasUTMDatum()) {
        // `_datum` is used as an index next, so values below the first row are refused.
        if (_datum < WGS72) return false;
        code = kGeographicCodes[_datum];
        return true;
    }
    // Only a UTM code depends on the zone and hemisphere; for geographic datums the corner is
    // ignored and may be null.
    if (!corner || !maps::isComplete(*corner)) return false;
    const long zone = corner->getZone();
    const bool northern = corner->getHemisphere() == 'N';
    if (_datum == NAD83_UTM && (!northern || zone < 2 || zone > 28)) return false;
    // The zone is added to the base of its series: zone 33 gives EPSG:32633 in the north and
    // EPSG:32733 in the south, and zone 10 of NAD83 gives EPSG:26910.
    const long series = _datum == NAD83_UTM ? 26900 : northern ? 32600 : 32700;
    code = "EPSG:" + std::to_string(series + zone);
    return true;
}

}  // namespace quarnel::gis
