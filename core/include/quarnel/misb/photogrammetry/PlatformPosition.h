#pragma once

#include "quarnel/misb/photogrammetry/PositionElements.h"

namespace quarnel::misb::photogrammetry {

/// The earth-centred position of the platform.
class QUARNEL_API PlatformPosition : public KeyedPack<PlatformPosition, PositionElements> {
private:
    friend KeyedPack;
    static const Layout LAYOUT;
};

}  // namespace quarnel::misb::photogrammetry
