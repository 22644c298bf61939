/*
 * Gives named access to the nine elements that a platform position and a sensor position have in
 * common. Each accessor passes its enumerator to `get` or `set` of `TruncationPack`, which looks
 * the element up in the layout given to the constructor. Since elements can be missing only from
 * the end, a pack is filled in the order position, sigma, rho.
 */
#pragma once

#include "quarnel/misb/photogrammetry/KeyedPack.h"

namespace quarnel::misb::photogrammetry {

/// The elements of `PlatformPosition` and `SensorAbsolutePosition`.
class QUARNEL_API PositionElements : public TruncationPack {
public:
    /// -7000000 to 7000000.
    bool getPositionX(double& value) const { return get(POSITION_X, value); }
    bool setPositionX(double value) { return set(POSITION_X, value); }
    bool getPositionY(double& value) const { return get(POSITION_Y, value); }
    bool setPositionY(double value) { return set(POSITION_Y, value); }
    bool getPositionZ(double& value) const { return get(POSITION_Z, value); }
    bool setPositionZ(double value) { return set(POSITION_Z, value); }

    /// 0 to 650.
    bool getSigmaX(double& value) const { return get(SIGMA_X, value); }
    bool setSigmaX(double value) { return set(SIGMA_X, value); }
    bool getSigmaY(double& value) const { return get(SIGMA_Y, value); }
    bool setSigmaY(double value) { return set(SIGMA_Y, value); }
    bool getSigmaZ(double& value) const { return get(SIGMA_Z, value); }
    bool setSigmaZ(double value) { return set(SIGMA_Z, value); }

    /// -1 to 1.
    bool getRhoXY(double& value) const { return get(RHO_XY, value); }
    bool setRhoXY(double value) { return set(RHO_XY, value); }
    bool getRhoXZ(double& value) const { return get(RHO_XZ, value); }
    bool setRhoXZ(double value) { return set(RHO_XZ, value); }
    bool getRhoYZ(double& value) const { return get(RHO_YZ, value); }
    bool setRhoYZ(double value) { return set(RHO_YZ, value); }

    // Counts up from `POSITION_X` to reach elements 0, 1 and 2. With a z of 8000000 the result is
    // false, yet x and y have been stored.
    bool setPosition(double x, double y, double z) { return setFrom(POSITION_X, x, y, z); }
    // Fails at x while the position is incomplete.
    bool setSigma(double x, double y, double z) { return setFrom(SIGMA_X, x, y, z); }
    bool setRho(double xy, double xz, double yz) { return setFrom(RHO_XY, xy, xz, yz); }

protected:
    struct Definition;

    // `setFrom` adds one for each further argument, so a group must stay together and in the order
    // of its arguments.
    enum ElementEnum : unsigned int {
        POSITION_X,
        POSITION_Y,
        POSITION_Z,
        SIGMA_X,
        SIGMA_Y,
        SIGMA_Z,
        RHO_XY,
        RHO_XZ,
        RHO_YZ,
    };

    explicit PositionElements(const Layout& layout) : TruncationPack(layout) {}
};

}  // namespace quarnel::misb::photogrammetry
