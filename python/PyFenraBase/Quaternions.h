#pragma once

/// A quaternion is (x, y, z, w), with the real part last. A matrix acts on column vectors.

#include "capture/project/Rows.h"

namespace Fenra {

/// Of the two quaternions of a rotation, the one whose largest component is positive.
TVector4 QuaternionFromMatrix(const TMatrix3& rotation);

/// Scaled by the square of the quaternion's length.
TMatrix3 MatrixFromQuaternion(const TVector4& quaternion);

/// Radians about the fixed x, y and z axes, applied in that order; z is 0 in gimbal lock. The
/// quaternion may have any length.
TVector3 EulerAnglesFromQuaternion(const TVector4& quaternion);

}  // namespace Fenra
