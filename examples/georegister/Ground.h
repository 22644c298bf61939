#pragma once

#include <quarnel/gis/DigitalElevationModel.h>
#include <quarnel/gis/FourCorners.h>
#include <quarnel/gis/Geodesy.h>

#include <memory>
#include <string>

/// The Earth under a flight: the geoid, and either terrain or level ground.
class Ground {
public:
    /// Without a terrain folder the ground is level. Throws when either folder is of no use.
    Ground(const std::string& geoidFolder, const std::string& terrainFolder);

    /// Level ground lies at the height of the first frame centre that has one, and until then at
    /// sea level. Throws when there is terrain, but none where the flight begins.
    void settleUnder(const quarnel::gis::CameraMetadata& camera);
    /// Fills in what follows from the rest, and gives the camera's altitude above the geoid.
    quarnel::gis::CameraMetadata completed(quarnel::gis::CameraMetadata camera,
                                           const quarnel::Size& size) const;

    quarnel::gis::FourCorners* footprint() { return &_footprint; }

private:
    std::string _terrainFolder;
    std::unique_ptr<quarnel::gis::DigitalElevationModel> _model;
    quarnel::gis::Geodesy _geodesy;
    quarnel::gis::FourCorners _footprint;
    bool _settled = false;
};
