#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/gis/TiledElevationModel.h"

namespace quarnel::gis {

/// Reads the 33 tiles of the global 30 arc-second grid, named like "W020N90.DEM". The ocean has
/// the height `OCEAN_ELEVATION`.
class QUARNEL_API GTOPO30 : public TiledElevationModel {
public:
    static constexpr short OCEAN_AREA = -9999;

    GTOPO30* clone() const override;

private:
    bool holdsTiles(const std::string& directory) const override;
    std::shared_ptr<const TileStruct> getTile(double latitude, double longitude) const override;
};

}  // namespace quarnel::gis
