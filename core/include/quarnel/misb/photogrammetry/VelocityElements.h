/*
 * Gives a platform velocity and a sensor velocity one set of accessors for three components, their
 * sigmas and their correlations. The accessors just name an element; `TruncationPack` does the
 * rest, guided by the layout from the constructor. Setters have to work from the front of the
 * pack: components, then sigmas, then rhos.
 */
#pragma once

#include "quarnel/misb/photogrammetry/KeyedPack.h"

namespace quarnel::misb::photogrammetry {

/// The elements of `PlatformVelocity` and `SensorAbsoluteVelocity`.
class QUARNEL_API VelocityElements : public TruncationPack {
public:
    /// -900 to 900.
    bool getVelocityX(double& value) const { return get(VELOCITY_X, value); }
    bool setVelocityX(double value) { return set(VELOCITY_X, value); }
    bool getVelocityY(double& value) const { return get(VELOCITY_Y, value); }
    bool setVelocityY(double value) { return set(VELOCITY_Y, value); }
    bool getVelocityZ(double& value) const { return get(VELOCITY_Z, value); }
    bool setVelocityZ(double value) { return set(VELOCITY_Z, value); }

    /// 0 to 70.
    bool getSigmaXDot(double& value) const { return get(SIGMA_X_DOT, value); }
    bool setSigmaXDot(double value) { return set(SIGMA_X_DOT, value); }
    bool getSigmaYDot(double& value) const { return get(SIGMA_Y_DOT, value); }
    bool setSigmaYDot(double value) { return set(SIGMA_Y_DOT, value); }
    bool getSigmaZDot(double& value) const { return get(SIGMA_Z_DOT, value); }
    bool setSigmaZDot(double value) { return set(SIGMA_Z_DOT, value); }

    /// -1 to 1.
    bool getRhoXDotYDot(double& value) const { return get(RHO_X_DOT_Y_DOT, value); }
    bool setRhoXDotYDot(double value) { return set(RHO_X_DOT_Y_DOT, value); }
    bool getRhoXDotZDot(double& value) const { return get(RHO_X_DOT_Z_DOT, value); }
    bool setRhoXDotZDot(double value) { return set(RHO_X_DOT_Z_DOT, value); }
    bool getRhoYDotZDot(double& value) const { return get(RHO_Y_DOT_Z_DOT, value); }
    bool setRhoYDotZDot(double value) { return set(RHO_Y_DOT_Z_DOT, value); }

    // Makes a separate call of `set` for each component, so another thread may read the new x
    // beside the old y. `setVelocity(100, 950, 0)` stores x, stops at y and never tries z.
    bool setVelocity(double x, double y, double z) { return setFrom(VELOCITY_X, x, y, z); }
    bool setSigma(double x, double y, double z) { return setFrom(SIGMA_X_DOT, x, y, z); }
    // Starts at element 6, so it is false until all components and sigmas are present.
    bool setRho(double xy, double xz, double yz) { return setFrom(RHO_X_DOT_Y_DOT, xy, xz, yz); }

protected:
    struct Definition;

    // Numbered 0 to 8 in threes, which lets `setFrom` reach the next element by adding one.
    enum ElementEnum : unsigned int {
        VELOCITY_X,
        VELOCITY_Y,
        VELOCITY_Z,
        SIGMA_X_DOT,
        SIGMA_Y_DOT,
        SIGMA_Z_DOT,
        RHO_X_DOT_Y_DOT,
        RHO_X_DOT_Z_DOT,
        RHO_Y_DOT_Z_DOT,
    };

    // The base keeps the address of the layout, which must therefore outlive the pack.
    explicit VelocityElements(const Layout& layout) : TruncationPack(layout) {}
};

}  // namespace quarnel::misb::photogrammetry
