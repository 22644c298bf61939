#pragma once

#include "quarnel/misb/photogrammetry/PositionElements.h"

namespace quarnel::misb::photogrammetry {

/// The earth-centred position of the sensor.
class QUARNEL_API SensorAbsolutePosition
    : public KeyedPack<SensorAbsolutePosition, PositionElements> {
private:
    friend KeyedPack;
    static const Layout LAYOUT;
};

}  // namespace quarnel::misb::photogrammetry
