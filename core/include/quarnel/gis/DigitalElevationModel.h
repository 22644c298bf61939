#pragma once

#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/gis/GeoCoordinate.h"

namespace quarnel::gis {

/// A source of terrain heights, in metres above the geoid, for positions in degrees.
class QUARNEL_API DigitalElevationModel {
public:
    virtual ~DigitalElevationModel() = default;

    /// The caller owns the copy.
    virtual DigitalElevationModel* clone() const = 0;
    virtual double getElevation(double latitude, double longitude, bool interpolate) = 0;
};

}  // namespace quarnel::gis
