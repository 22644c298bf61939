#pragma once

#include "quarnel/Export.h"
#include "quarnel/base/Point.h"
#include "quarnel/gis/GeoCoordinate.h"

namespace quarnel::gis {

/// Closed-form WGS 84 conversions between latitude-longitude-altitude (LLA), Earth-centred (ECEF)
/// and east-north-up (ENU) coordinates. Altitudes are heights above the ellipsoid, 0 when not set.
/// Unlike `Geodesy`, these never log or allocate.
class QUARNEL_API GISUtilities {
public:
    static quarnel::Point<double> convertLLAtoECEF(const GeoCoordinate& point);
    /// Near the centre of the Earth the latitude stays unset.
    static GeoCoordinate convertECEFtoLLA(const quarnel::Point<double>& ecef);
    static quarnel::Point<double> convertLLAtoENU(const GeoCoordinate& origin,
                                                  const GeoCoordinate& point);
    static GeoCoordinate convertENUtoLLA(const GeoCoordinate& origin,
                                         const quarnel::Point<double>& enu);
};

}  // namespace quarnel::gis
