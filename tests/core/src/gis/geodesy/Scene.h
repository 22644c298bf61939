/*
 * Shared setting for the geodesy tests: the geoid folder and an artificial elevation model whose
 * heights follow a formula, so that tests can compute the expected terrain themselves.
 */
#pragma once

#include <cmath>

#include "quarnel/gis/DigitalElevationModel.h"

namespace quarnel::gis {

/// Where scripts/install-deps puts the EGM2008 grid.
inline constexpr char kGeoidFolder[] = "/usr/local/share/geotranz/data";

/// Rolling hills, known everywhere.
class Hills : public DigitalElevationModel {
public:
    // Stays between 340 and 460 metres. Sine and cosine take the scaled degrees as radians, so a
    // hill repeats about every 0.04 degrees of latitude.
    static double at(double latitude, double longitude) {
        return 400 + 60 * std::sin(latitude * 150) * std::cos(longitude * 120);
    }

    Hills* clone() const override { return new Hills(*this); }
    bool initialize(const std::string&, double) override { return true; }
    bool getElevation(double& elevation, double latitude, double longitude, bool) override {
        elevation = at(latitude, longitude);
        return true;
    }
    bool getElevations(std::vector<short>&, unsigned int&, double&, double&, GeoCoordinate&,
                       const GeoCoordinate&, bool) override {
        return false;
    }
};

}  // namespace quarnel::gis
