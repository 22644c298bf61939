/*
 * Answers elevation queries from samples held in memory and guards them with a mutex. loadCache,
 * hasCache, clearCache and getCachedElevation take the lock and leave the work to ElevationCache,
 * which calls back into loadCacheInternal and readGrid when it needs more samples. A look-up
 * outside the cache first tries an automatic load.
 */
#include "quarnel/gis/DigitalElevationModel.h"

#include "core/src/gis/coordinates/Angles.h"
#include "core/src/gis/elevation/ElevationCache.h"

namespace quarnel::gis {

DigitalElevationModel::DigitalElevationModel() : _cache(std::make_unique<ElevationCache>()) {}

// Delegating first creates this model's own cache, which the assignment needs as its target.
DigitalElevationModel::DigitalElevationModel(const DigitalElevationModel& other)
    : DigitalElevationModel() {
    *this = other;
}

DigitalElevationModel& DigitalElevationModel::operator=(const DigitalElevationModel& other) {
    // Keeps the other model from changing its cache while the samples are copied.
    const std::lock_guard lock(other._cacheMutex);
    _initialized = other._initialized;
    _directory = other._directory;
    _autoCacheRadius = other._autoCacheRadius.load();
    *_cache = *other._cache;
    return *this;
}

// Defaulted here because unique_ptr needs the complete ElevationCache to delete it.
DigitalElevationModel::~DigitalElevationModel() = default;

bool DigitalElevationModel::loadCache(const GeoCoordinate& center, double radius) {
    const std::lock_guard lock(_cacheMutex);
    return loadCacheInternal(center, radius);
}

// Takes no lock, because getCachedElevation already holds _cacheMutex when an automatic load comes
// back through here.
bool DigitalElevationModel::loadCacheInternal(const GeoCoordinate& center, double radius) {
    return _cache->load(*this, center.getLatitude(), center.getLongitude(), radius);
}

// Does not lock either; getCachedElevation calls it with the mutex held.
bool DigitalElevationModel::withinCache(double latitude, double longitude) const {
    return _cache->withinCache(latitude, longitude);
}

bool DigitalElevationModel::hasCache() const {
    const std::lock_guard lock(_cacheMutex);
    return !_cache->isEmpty();
}

// Replacing the whole object also forgets the last load and its radius, so the next automatic load
// starts with the full radius again. A load with radius 0 only drops the samples.
void DigitalElevationModel::clearCache() {
    const std::lock_guard lock(_cacheMutex);
    *_cache = ElevationCache();
}

double DigitalElevationModel::getElevation(double latitude, double longitude, bool interpolate) {
    // The result of the overload is not needed: where it writes no height, this value is what the
    // caller gets.
    double elevation = NO_ELEVATION;
    getElevation(elevation, latitude, longitude, interpolate);
    return elevation;
}

double DigitalElevationModel::getElevation(const GeoCoordinate& coordinate, bool interpolate) {
    return getElevation(coordinate.getLatitude(), coordinate.getLongitude(), interpolate);
}

bool DigitalElevationModel::getCachedElevation(double& elevation, double latitude, double longitude,
                                               bool interpolate) {
    if (!isOnEarth(latitude, longitude)) return false;
    const std::lock_guard lock(_cacheMutex);
    // lookUp requires a point within the cache. An automatic load returns true only if the point
    // is covered afterwards, so both ways past this test meet that condition.
    if (!withinCache(latitude, longitude) &&
        !_cache->loadAutomatically(*this, latitude, longitude)) {
        return false;
    }
    const auto cached = _cache->lookUp(latitude, longitude, interpolate);
    // Where the cache has no answer, `elevation` keeps the caller's value.
    if (cached) elevation = *cached;
    return cached.has_value();
}

bool DigitalElevationModel::readGrid(ElevationGrid& grid, const GeoBox& box) {
    GeoCoordinate northWest(box.north, box.west);
    if (!getElevations(grid.samples, grid.columns, grid.latitudeSpacing, grid.longitudeSpacing,
                       northWest, {box.south, box.east}, false)) {
        return false;
    }
    // The corner is read back from northWest after the call, and a grid without rows counts as a
    // failure.
    return grid.rows() > 0 && northWest.get(grid.north, grid.west);
}

}  // namespace quarnel::gis
