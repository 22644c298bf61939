#pragma once

#include "quarnel/misb/photogrammetry/VelocityElements.h"

namespace quarnel::misb::photogrammetry {

/// The earth-centred velocity of the platform.
class QUARNEL_API PlatformVelocity : public KeyedPack<PlatformVelocity, VelocityElements> {
private:
    friend KeyedPack;
    static const Layout LAYOUT;
};

}  // namespace quarnel::misb::photogrammetry
