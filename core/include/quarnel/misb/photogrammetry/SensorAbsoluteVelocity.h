#pragma once

#include "quarnel/misb/photogrammetry/VelocityElements.h"

namespace quarnel::misb::photogrammetry {

/// The earth-centred velocity of the sensor.
class QUARNEL_API SensorAbsoluteVelocity
    : public KeyedPack<SensorAbsoluteVelocity, VelocityElements> {
private:
    friend KeyedPack;
    static const Layout LAYOUT;
};

}  // namespace quarnel::misb::photogrammetry
