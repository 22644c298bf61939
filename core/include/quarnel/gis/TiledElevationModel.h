#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/gis/DigitalElevationModel.h"

namespace quarnel::gis {

struct TileStruct;

/// What the readers of elevation files share. Look-ups that the cache cannot answer go to the
/// tile's file, which stays open for the next one.
class QUARNEL_API TiledElevationModel : public DigitalElevationModel {
public:
    using DigitalElevationModel::getElevation;

    bool initialize(const std::string& directory, double autoCacheRadius) override;
    bool getElevation(double& elevation, double latitude, double longitude,
                      bool interpolate) override;
    bool getElevations(std::vector<short>& elevations, unsigned int& columns,
                       double& latitudeSpacing, double& longitudeSpacing, GeoCoordinate& northWest,
                       const GeoCoordinate& southEast, bool nullAsZero) override;

protected:
    TiledElevationModel() = default;
    TiledElevationModel(const TiledElevationModel& other);
    TiledElevationModel& operator=(const TiledElevationModel& other);

    /// Guards the open tile and all that says where tiles are found.
    mutable std::mutex _tileMutex;

private:
    virtual bool holdsTiles(const std::string& directory) const = 0;
    /// Opens the tile of a point; null if there is none. The tile lock is held.
    virtual std::shared_ptr<const TileStruct> getTile(double latitude, double longitude) const = 0;

    std::shared_ptr<const TileStruct> getLatestTile() const;
    std::shared_ptr<const TileStruct> findTile(double latitude, double longitude);
    bool isReady() const;
    bool readGrid(ElevationGrid& grid, const GeoBox& box) override;
    bool readGrid(ElevationGrid& grid, const GeoBox& box, bool nullAsZero) const;

    std::shared_ptr<const TileStruct> _tile;
};

}  // namespace quarnel::gis
