#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/gis/GeoCoordinate.h"

namespace quarnel::gis {

class ElevationCache;
struct ElevationGrid;
struct GeoBox;

/// A source of terrain heights, in metres above the geoid, for positions in degrees.
///
/// It can keep the samples around a point in memory, and extend them as look-ups move on. A void is
/// filled up to 10 samples from measured ground. Once it is set up, a model may be shared between
/// threads.
class QUARNEL_API DigitalElevationModel {
public:
    /// The result of a look-up that fails.
    static constexpr double NO_ELEVATION = 0.0;
    static constexpr double OCEAN_ELEVATION = 0.0;

    DigitalElevationModel();
    virtual ~DigitalElevationModel();

    /// The caller owns the copy.
    virtual DigitalElevationModel* clone() const = 0;

    /// Empties the cache. False, with the model uninitialised, unless `directory` holds a tile.
    virtual bool initialize(const std::string& directory, double autoCacheRadius) = 0;
    virtual bool isInitialized() const { return _initialized; }
    virtual std::string getDirectory() const { return _directory; }

    /// The degrees cached around a point that is looked up outside the cache; 0 or less for none.
    virtual double getAutoCacheRadius() const { return _autoCacheRadius; }
    virtual void setAutoCacheRadius(double radius) { _autoCacheRadius = radius; }
    /// Caches up to 30 degrees around `center`. A radius of 0 empties the cache.
    virtual bool loadCache(const GeoCoordinate& center, double radius);
    virtual bool hasCache() const;

    /// Bilinear if `interpolate`, and otherwise the nearest sample.
    virtual bool getElevation(double& elevation, double latitude, double longitude,
                              bool interpolate) = 0;
    virtual double getElevation(double latitude, double longitude, bool interpolate);
    virtual double getElevation(const GeoCoordinate& coordinate, bool interpolate);

    /// The smallest grid of samples around a box, in rows from the north, each from the west.
    /// `northWest` becomes the position of the first sample. The box runs east from `northWest`,
    /// if need be across the antimeridian. False if a tile that it needs is missing.
    virtual bool getElevations(std::vector<short>& elevations, unsigned int& columns,
                               double& latitudeSpacing, double& longitudeSpacing,
                               GeoCoordinate& northWest, const GeoCoordinate& southEast,
                               bool nullAsZero) = 0;

protected:
    DigitalElevationModel(const DigitalElevationModel& other);
    DigitalElevationModel& operator=(const DigitalElevationModel& other);

    /// Loads around the point first, if it is outside the cache and the automatic radius allows.
    virtual bool getCachedElevation(double& elevation, double latitude, double longitude,
                                    bool interpolate);
    void clearCache();

    /// The steps of `loadCache` and `getCachedElevation`, which hold the cache's lock for them.
    virtual bool loadCacheInternal(const GeoCoordinate& center, double radius);
    virtual bool withinCache(double latitude, double longitude) const;

    bool _initialized = false;
    std::string _directory;

private:
    friend class ElevationCache;

    /// What the cache is filled with: by default, the result of `getElevations`.
    virtual bool readGrid(ElevationGrid& grid, const GeoBox& box);

    std::atomic<double> _autoCacheRadius = 0;
    mutable std::mutex _cacheMutex;
    std::unique_ptr<ElevationCache> _cache;
};

}  // namespace quarnel::gis
