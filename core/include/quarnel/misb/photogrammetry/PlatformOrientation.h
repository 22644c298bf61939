#pragma once

#include "quarnel/misb/photogrammetry/OrientationElements.h"

namespace quarnel::misb::photogrammetry {

/// The heading, pitch and roll of the platform.
class QUARNEL_API PlatformOrientation : public KeyedPack<PlatformOrientation, OrientationElements> {
public:
    /// -1 to 1. The platform and the sensor send these in opposite orders.
    bool getRhoPitchRoll(double& value) const { return get(FIRST_RHO, value); }
    bool setRhoPitchRoll(double value) { return set(FIRST_RHO, value); }
    bool getRhoHeadingRoll(double& value) const { return get(SECOND_RHO, value); }
    bool setRhoHeadingRoll(double value) { return set(SECOND_RHO, value); }
    bool getRhoHeadingPitch(double& value) const { return get(THIRD_RHO, value); }
    bool setRhoHeadingPitch(double value) { return set(THIRD_RHO, value); }
    bool setRho(double pitchRoll, double headingRoll, double headingPitch) {
        return setFrom(FIRST_RHO, pitchRoll, headingRoll, headingPitch);
    }

private:
    friend KeyedPack;
    static const Layout LAYOUT;
};

}  // namespace quarnel::misb::photogrammetry
