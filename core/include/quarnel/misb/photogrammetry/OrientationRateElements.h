#pragma once

#include "quarnel/misb/photogrammetry/KeyedPack.h"

namespace quarnel::misb::photogrammetry {

/// The elements of `PlatformOrientationRate` and `SensorAbsoluteOrientationRate`.
class QUARNEL_API OrientationRateElements : public TruncationPack {
public:
    /// -1 to 1.
    bool getHeadingRate(double& value) const { return get(HEADING_RATE, value); }
    bool setHeadingRate(double value) { return set(HEADING_RATE, value); }
    bool getPitchRate(double& value) const { return get(PITCH_RATE, value); }
    bool setPitchRate(double value) { return set(PITCH_RATE, value); }
    bool getRollRate(double& value) const { return get(ROLL_RATE, value); }
    bool setRollRate(double value) { return set(ROLL_RATE, value); }

    /// 0 to 1.
    bool getSigmaHeadingRate(double& value) const { return get(SIGMA_HEADING_RATE, value); }
    bool setSigmaHeadingRate(double value) { return set(SIGMA_HEADING_RATE, value); }
    bool getSigmaPitchRate(double& value) const { return get(SIGMA_PITCH_RATE, value); }
    bool setSigmaPitchRate(double value) { return set(SIGMA_PITCH_RATE, value); }
    bool getSigmaRollRate(double& value) const { return get(SIGMA_ROLL_RATE, value); }
    bool setSigmaRollRate(double value) { return set(SIGMA_ROLL_RATE, value); }

    /// -1 to 1.
    bool getRhoHeadingRatePitchRate(double& value) const {
        return get(RHO_HEADING_RATE_PITCH_RATE, value);
    }
    bool setRhoHeadingRatePitchRate(double value) {
        return set(RHO_HEADING_RATE_PITCH_RATE, value);
    }
    bool getRhoHeadingRateRollRate(double& value) const {
        return get(RHO_HEADING_RATE_ROLL_RATE, value);
    }
    bool setRhoHeadingRateRollRate(double value) { return set(RHO_HEADING_RATE_ROLL_RATE, value); }
    bool getRhoPitchRateRollRate(double& value) const {
        return get(RHO_PITCH_RATE_ROLL_RATE, value);
    }
    bool setRhoPitchRateRollRate(double value) { return set(RHO_PITCH_RATE_ROLL_RATE, value); }

    bool setOrientationRate(double heading, double pitch, double roll) {
        return setFrom(HEADING_RATE, heading, pitch, roll);
    }
    bool setSigma(double heading, double pitch, double roll) {
        return setFrom(SIGMA_HEADING_RATE, heading, pitch, roll);
    }
    /// The arguments run against the order on the wire.
    bool setRho(double pitchRoll, double headingRoll, double headingPitch) {
        return setFrom(RHO_HEADING_RATE_PITCH_RATE, headingPitch, headingRoll, pitchRoll);
    }

protected:
    struct Definition;

    enum ElementEnum : unsigned int {
        HEADING_RATE,
        PITCH_RATE,
        ROLL_RATE,
        SIGMA_HEADING_RATE,
        SIGMA_PITCH_RATE,
        SIGMA_ROLL_RATE,
        RHO_HEADING_RATE_PITCH_RATE,
        RHO_HEADING_RATE_ROLL_RATE,
        RHO_PITCH_RATE_ROLL_RATE,
    };

    explicit OrientationRateElements(const Layout& layout) : TruncationPack(layout) {}
};

}  // namespace quarnel::misb::photogrammetry
