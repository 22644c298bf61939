#pragma once

#include "quarnel/gis/Geodesy.h"

namespace quarnel::gis {

/// `geodesy`, or one for which every datum is the bare ellipsoid.
inline const Geodesy& earthOf(const Geodesy* geodesy) {
    static const Geodesy ellipsoid;
    return geodesy ? *geodesy : ellipsoid;
}

}  // namespace quarnel::gis
