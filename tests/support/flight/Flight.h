#pragma once

#include <array>
#include <functional>
#include <string>
#include <vector>

#include "quarnel/gis/DigitalTerrainElevationData.h"
#include "quarnel/gis/FourCorners.h"
#include "quarnel/image/Image.h"
#include "tests/support/TemporaryDirectory.h"

namespace quarnel::test {

/// Azimuth, elevation and roll, in degrees.
using Attitude = std::array<double, 3>;

Attitude attitudeOf(const gis::CameraMetadata& camera);

/// A video of photographs draped over a hill, with faulty metadata and with the truth.
class Flight {
public:
    static inline const Size kFrameSize{640, 360};

    struct Truth {
        Attitude attitude;
        std::vector<gis::GeoCoordinate> ground;  ///< What `pixels` show.
        std::vector<Point<double>> pixels;
    };

    /// In degrees, for each frame.
    struct Errors {
        std::vector<double> absolute;
        std::vector<double> frameToFrame;  ///< Of the turn since the frame before.
    };

    /// `options` are those of render_flight.py.
    explicit Flight(std::string_view options);

    std::string video() const { return _folder / "flight.ts"; }
    std::string terrain() const { return _folder / "dted"; }
    /// Over that terrain.
    gis::FourCorners* footprint() { return &_footprint; }
    const std::vector<Truth>& truth() const { return _truth; }

    /// Decodes the frames, and gives each with its number and the latest metadata.
    void play(const std::function<void(int, const Image&, const gis::CameraMetadata&)>& take) const;
    /// Throws unless there is one attitude for each frame.
    Errors errorsOf(const std::vector<Attitude>& attitudes) const;

private:
    TemporaryDirectory _folder;
    std::vector<Truth> _truth;
    gis::DigitalTerrainElevationData _model;
    gis::Geodesy _geodesy;
    gis::FourCorners _footprint;
};

}  // namespace quarnel::test
