#pragma once

#include "quarnel/misb/photogrammetry/KeyedPack.h"

namespace quarnel::misb::photogrammetry {

/// The elements of `PlatformOrientation` and `SensorAbsoluteOrientation`.
class QUARNEL_API OrientationElements : public TruncationPack {
public:
    /// 0 to 2.
    bool getHeading(double& value) const { return get(HEADING, value); }
    bool setHeading(double value) { return set(HEADING, value); }

    /// -1 to 1.
    bool getPitch(double& value) const { return get(PITCH, value); }
    bool setPitch(double value) { return set(PITCH, value); }
    bool getRoll(double& value) const { return get(ROLL, value); }
    bool setRoll(double value) { return set(ROLL, value); }

    /// 0 to 0.2.
    bool getSigmaHeading(double& value) const { return get(SIGMA_HEADING, value); }
    bool setSigmaHeading(double value) { return set(SIGMA_HEADING, value); }
    bool getSigmaPitch(double& value) const { return get(SIGMA_PITCH, value); }
    bool setSigmaPitch(double value) { return set(SIGMA_PITCH, value); }
    bool getSigmaRoll(double& value) const { return get(SIGMA_ROLL, value); }
    bool setSigmaRoll(double value) { return set(SIGMA_ROLL, value); }

    bool setOrientation(double heading, double pitch, double roll) {
        return setFrom(HEADING, heading, pitch, roll);
    }
    bool setSigma(double heading, double pitch, double roll) {
        return setFrom(SIGMA_HEADING, heading, pitch, roll);
    }

protected:
    struct Definition;

    enum ElementEnum : unsigned int {
        HEADING,
        PITCH,
        ROLL,
        SIGMA_HEADING,
        SIGMA_PITCH,
        SIGMA_ROLL,
        FIRST_RHO,
        SECOND_RHO,
        THIRD_RHO,
    };

    explicit OrientationElements(const Layout& layout) : TruncationPack(layout) {}
};

}  // namespace quarnel::misb::photogrammetry
