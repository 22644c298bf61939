#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/gis/TiledElevationModel.h"

namespace quarnel::gis {

/// Reads DTED cells (MIL-PRF-89020) of levels 0 to 2, filed as "E006/N45.dt1" in either case. Of a
/// cell that is there at several levels, the finest is used.
///
/// Where a box spans cells of different spacings, `getElevations` gives a grid that has a place for
/// the samples of all, with `NULL_VALUE` between those of a coarser cell.
class QUARNEL_API DigitalTerrainElevationData : public TiledElevationModel {
public:
    static constexpr short NULL_VALUE = -32767;

    DigitalTerrainElevationData* clone() const override;

private:
    bool holdsTiles(const std::string& directory) const override;
    std::shared_ptr<const TileStruct> getTile(double latitude, double longitude) const override;
};

}  // namespace quarnel::gis
