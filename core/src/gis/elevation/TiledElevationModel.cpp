/*
 * Answers height queries from a folder of tiles, leaving it to the derived class to recognise the
 * folder and open a tile. Single points go to the cache first and then to the latest tile, which
 * is kept open because look-ups tend to be close together; boxes are joined by readMosaic and
 * leave that tile alone. _tileMutex guards the folder, the ready flag and the latest tile, but is
 * not held while samples are read.
 */
#include "quarnel/gis/TiledElevationModel.h"

#include "core/src/gis/coordinates/Angles.h"
#include "core/src/gis/elevation/TileMosaic.h"
#include "libs/checks/Guarded.h"

namespace quarnel::gis {

TiledElevationModel::TiledElevationModel(const TiledElevationModel& other)
    : DigitalElevationModel(other), _tile(other.getLatestTile()) {}

TiledElevationModel& TiledElevationModel::operator=(const TiledElevationModel& other) {
    DigitalElevationModel::operator=(other);
    // The other model's lock is released before this one's is taken. Holding both could deadlock
    // two models that are assigned to each other at once, or a model assigned to itself.
    auto tile = other.getLatestTile();
    const std::lock_guard lock(_tileMutex);
    _tile = std::move(tile);
    return *this;
}

bool TiledElevationModel::initialize(const std::string& directory, double autoCacheRadius) {
    // The folder is searched before locking, so look-ups need not wait for it. If it is not
    // usable, the model gives up its previous folder too.
    const bool isUsable = holdsTiles(directory);
    {
        const std::lock_guard lock(_tileMutex);
        _tile.reset();
        _initialized = isUsable;
        _directory = isUsable ? directory : "";
    }
    clearCache();  // only now, or a look-up could fill it from the old folder
    if (isUsable) setAutoCacheRadius(autoCacheRadius);
    return isUsable;
}

bool TiledElevationModel::getElevation(double& elevation, double latitude, double longitude,
                                       bool interpolate) {
    elevation = NO_ELEVATION;
    if (!isReady() || !isOnEarth(latitude, longitude)) return false;
    if (getCachedElevation(elevation, latitude, longitude, interpolate)) return true;

    // The shared pointer keeps the file open during the read, even if another thread replaces the
    // latest tile.
    const auto tile = findTile(latitude, longitude);
    if (!tile) return false;
    const auto height = tile->readElevation(latitude, longitude, interpolate);
    if (height) elevation = *height;
    return height.has_value();
}

bool TiledElevationModel::getElevations(std::vector<short>& elevations, unsigned int& columns,
                                        double& latitudeSpacing, double& longitudeSpacing,
                                        GeoCoordinate& northWest, const GeoCoordinate& southEast,
                                        bool nullAsZero) {
    GeoBox box{northWest.getLatitude(), northWest.getLongitude(), southEast.getLatitude(),
               southEast.getLongitude()};
    // A box across the antimeridian gets an east beyond 180: from 170 to -170 becomes 170 to 190.
    if (box.east < box.west) box.east += 360;

    // The results go to a local grid first, so a failure leaves the caller's arguments as they
    // were.
    ElevationGrid grid;
    if (!readGrid(grid, box, nullAsZero)) return false;
    elevations = std::move(grid.samples);
    columns = grid.columns;
    latitudeSpacing = grid.latitudeSpacing;
    longitudeSpacing = grid.longitudeSpacing;
    northWest.set(grid.north, grid.west);
    return true;
}

bool TiledElevationModel::readGrid(ElevationGrid& grid, const GeoBox& box) {
    return readGrid(grid, box, false);
}

bool TiledElevationModel::readGrid(ElevationGrid& grid, const GeoBox& box, bool nullAsZero) const {
    const bool isBox = isWithin(box.north, box.south, 90) && box.south >= -90 &&
                       isWithin(box.east - box.west, 0, 360);
    if (!isReady() || !isBox) return false;
    const auto open = [this](double latitude, double longitude) {
        // The lock is taken anew for each tile, so initialize may run in between and the flag has
        // to be checked again.
        const std::lock_guard lock(_tileMutex);
        return _initialized ? getTile(latitude, longitude) : nullptr;
    };
    return checks::guarded([&] { return readMosaic(grid, box, open, nullAsZero); });
}

std::shared_ptr<const TileStruct> TiledElevationModel::getLatestTile() const {
    const std::lock_guard lock(_tileMutex);
    return _tile;
}

std::shared_ptr<const TileStruct> TiledElevationModel::findTile(double latitude, double longitude) {
    const std::lock_guard lock(_tileMutex);
    // Points on the border of the area are not inside, so getTile decides which tile they belong
    // to.
    if (_tile && _tile->isInside(latitude, longitude)) return _tile;
    auto tile = _initialized ? getTile(latitude, longitude) : nullptr;
    // A failed look-up keeps the previous tile for later points.
    if (tile) _tile = tile;
    return tile;
}

bool TiledElevationModel::isReady() const {
    const std::lock_guard lock(_tileMutex);
    return _initialized;
}

}  // namespace quarnel::gis
