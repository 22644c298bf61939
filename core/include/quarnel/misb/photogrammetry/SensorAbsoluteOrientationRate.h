#pragma once

#include "quarnel/misb/photogrammetry/OrientationRateElements.h"

namespace quarnel::misb::photogrammetry {

/// The rates of heading, pitch and roll of the sensor.
class QUARNEL_API SensorAbsoluteOrientationRate
    : public KeyedPack<SensorAbsoluteOrientationRate, OrientationRateElements> {
private:
    friend KeyedPack;
    static const Layout LAYOUT;
};

}  // namespace quarnel::misb::photogrammetry
