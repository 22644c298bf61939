#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/gis/TiledElevationModel.h"

namespace quarnel::gis {

/// Reads SRTM cells of 1 or 3 arc-seconds, named like "N45E006.hgt" in either case.
/// `getElevations` fails for a box that spans both resolutions.
class QUARNEL_API SRTM : public TiledElevationModel {
public:
    static constexpr short NULL_VALUE = -32768;

    SRTM* clone() const override;
    /// Also sets the extension to ".hgt".
    bool initialize(const std::string& directory, double autoCacheRadius) override;

    /// With or without its dot; may be empty.
    void setFilenameExtension(const std::string& extension);
    std::string getFilenameExtension() const { return _filenameExtension; }

private:
    bool holdsTiles(const std::string& directory) const override;
    std::shared_ptr<const TileStruct> getTile(double latitude, double longitude) const override;

    std::string _filenameExtension;
};

}  // namespace quarnel::gis
