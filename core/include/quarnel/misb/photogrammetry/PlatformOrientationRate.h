#pragma once

#include "quarnel/misb/photogrammetry/OrientationRateElements.h"

namespace quarnel::misb::photogrammetry {

/// The rates of heading, pitch and roll of the platform.
class QUARNEL_API PlatformOrientationRate
    : public KeyedPack<PlatformOrientationRate, OrientationRateElements> {
private:
    friend KeyedPack;
    static const Layout LAYOUT;
};

}  // namespace quarnel::misb::photogrammetry
