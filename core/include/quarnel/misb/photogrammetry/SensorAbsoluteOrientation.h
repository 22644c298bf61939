#pragma once

#include "quarnel/misb/photogrammetry/OrientationElements.h"

namespace quarnel::misb::photogrammetry {

/// The heading, pitch and roll of the sensor.
class QUARNEL_API SensorAbsoluteOrientation
    : public KeyedPack<SensorAbsoluteOrientation, OrientationElements> {
public:
    /// -1 to 1. The platform and the sensor send these in opposite orders.
    bool getRhoHeadingPitch(double& value) const { return get(FIRST_RHO, value); }
    bool setRhoHeadingPitch(double value) { return set(FIRST_RHO, value); }
    bool getRhoHeadingRoll(double& value) const { return get(SECOND_RHO, value); }
    bool setRhoHeadingRoll(double value) { return set(SECOND_RHO, value); }
    bool getRhoPitchRoll(double& value) const { return get(THIRD_RHO, value); }
    bool setRhoPitchRoll(double value) { return set(THIRD_RHO, value); }
    bool setRho(double headingPitch, double headingRoll, double pitchRoll) {
        return setFrom(FIRST_RHO, headingPitch, headingRoll, pitchRoll);
    }

private:
    friend KeyedPack;
    static const Layout LAYOUT;
};

}  // namespace quarnel::misb::photogrammetry
