#pragma once

#include <quarnel/gis/DigitalElevationModel.h>
#include <quarnel/gis/FourCorners.h>
#include <quarnel/gis/Geodesy.h>

#include <deque>
#include <memory>
#include <string>

/// The Earth under a flight: the geoid, and either terrain or what the camera's records tell.
class Ground {
public:
    /// Throws when either folder is of no use. The terrain's may be empty.
    Ground(const std::string& geoidFolder, const std::string& terrainFolder);

    /// Learns how high the ground is from a completed record. Throws when there is terrain, but
    /// none where the flight begins.
    void lookAt(const quarnel::gis::CameraMetadata& camera);
    /// False while no record has told the height, and the ground is taken for sea level.
    bool isHeightKnown() const { return !_places.empty(); }
    /// Fills in what follows from the rest, and gives the camera's altitude above the geoid.
    quarnel::gis::CameraMetadata completed(quarnel::gis::CameraMetadata camera,
                                           const quarnel::Size& size) const;

    quarnel::gis::FourCorners* footprint() { return &_footprint; }

private:
    std::string _terrainFolder;
    std::deque<quarnel::gis::GeoCoordinate> _places;  ///< Where the ground's height is known.
    std::unique_ptr<quarnel::gis::DigitalElevationModel> _model;
    quarnel::gis::Geodesy _geodesy;
    quarnel::gis::FourCorners _footprint;
};
