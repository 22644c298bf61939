/*
 * Adds names, single accessors and group accessors for three components with their sigmas and rhos
 * on top of the indexed fields of `KinematicPack`. A derived class such as `Acceleration` supplies
 * the key and the constructors. Setting is free of order, but `encode` wants each group whole or
 * absent and no gap between groups. A caller who has only components and rhos therefore cannot
 * encode them.
 */
#pragma once

#include "quarnel/misb/vmti/KinematicPack.h"

namespace quarnel::misb {

/// The fields of `Velocity` and `Acceleration`: three components of -900 to 900 with their
/// uncertainty.
class QUARNEL_API MotionPack : public KinematicPack {
public:
    // Nine fields of two bytes each.
    static constexpr unsigned int MAX_PACK_LENGTH = 18;

    // X, `SIGMA_X` and `RHO_XY` open the groups at 0, 3 and 6. The group accessors pass them as
    // the first index, so the order within a group must match the arguments.
    enum FieldEnum : unsigned int { X, Y, Z, SIGMA_X, SIGMA_Y, SIGMA_Z, RHO_XY, RHO_XZ, RHO_YZ };

    using KinematicPack::update;
    /// Consumes the unread bytes, unless there are more than `MAX_PACK_LENGTH`.
    bool update(Buffer& value);

    using KinematicPack::clear;
    // Removes one field, whereas the inherited `clear()` empties the pack.
    void clear(FieldEnum field) { clearField(field); }
    bool isSet(FieldEnum field) const { return hasField(field); }
    bool getValue(double& value, FieldEnum field) const { return getField(field, value); }
    bool setValue(double value, FieldEnum field) { return setField(field, value); }

    bool getX(double& value) const { return getValue(value, X); }
    bool setX(double value) { return setValue(value, X); }
    bool getY(double& value) const { return getValue(value, Y); }
    bool setY(double value) { return setValue(value, Y); }
    bool getZ(double& value) const { return getValue(value, Z); }
    bool setZ(double value) { return setValue(value, Z); }

    bool getSigmaX(double& value) const { return getValue(value, SIGMA_X); }
    bool setSigmaX(double value) { return setValue(value, SIGMA_X); }
    bool getSigmaY(double& value) const { return getValue(value, SIGMA_Y); }
    bool setSigmaY(double value) { return setValue(value, SIGMA_Y); }
    bool getSigmaZ(double& value) const { return getValue(value, SIGMA_Z); }
    bool setSigmaZ(double value) { return setValue(value, SIGMA_Z); }

    bool getRhoXY(double& value) const { return getValue(value, RHO_XY); }
    bool setRhoXY(double value) { return setValue(value, RHO_XY); }
    bool getRhoXZ(double& value) const { return getValue(value, RHO_XZ); }
    bool setRhoXZ(double value) { return setValue(value, RHO_XZ); }
    bool getRhoYZ(double& value) const { return getValue(value, RHO_YZ); }
    bool setRhoYZ(double value) { return setValue(value, RHO_YZ); }

    /// Each serves every field that it can, and is true when that was all three.
    bool getXYZ(double& x, double& y, double& z) const { return getGroup(X, x, y, z); }
    // Does not stop at a failure: `setXYZ(10, 1000, 20)` stores x and z, leaves y as it was and
    // returns false. If y was unset before, the group is now incomplete and `encode` fails.
    bool setXYZ(double x, double y, double z) { return setFields(X, {x, y, z}); }
    // False does not mean that nothing was read; one unset sigma is enough for it.
    bool getSigmas(double& x, double& y, double& z) const { return getGroup(SIGMA_X, x, y, z); }
    bool setSigmas(double x, double y, double z) { return setFields(SIGMA_X, {x, y, z}); }
    bool getRhos(double& xy, double& xz, double& yz) const { return getGroup(RHO_XY, xy, xz, yz); }
    // Can succeed while the sigmas are unset, but the pack then fails to encode.
    bool setRhos(double xy, double xz, double yz) { return setFields(RHO_XY, {xy, xz, yz}); }

protected:
    using KinematicPack::KinematicPack;
};

}  // namespace quarnel::misb
