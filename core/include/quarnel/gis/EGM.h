#pragma once

#include "quarnel/Export.h"

namespace quarnel::gis {

/// A source of geoid heights.
class QUARNEL_API EGM {
public:
    EGM() = default;
    EGM(const EGM&) = default;
    EGM& operator=(const EGM&) = default;
    virtual ~EGM() = default;

    /// The height in metres of the geoid above the WGS 84 ellipsoid, at a position in degrees.
    /// `height` is written only on success.
    virtual bool getHeight(double& height, double latitude, double longitude, bool interpolate) = 0;
};

}  // namespace quarnel::gis
