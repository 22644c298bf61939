#pragma once

#include "libs/numerics/tnl_matrix.h"

// Conversions between right-handed rotations of column vectors. A twist vector is the axis times
// the angle in radians. A quaternion is (x, y, z, w); its matrix is the transpose of a tbl_R's.

tnl_matrix_3x3 R3x3FromTwistVector(const tnl_vector_3& v);
/// The angle is at most pi. Reports an assertion when the result does not give `R` back to 1e-6.
tnl_vector_3 TwistVectorFromR3x3(const tnl_matrix_3x3& R);

/// The component of largest magnitude is positive.
tnl_vector_4 QuaternionFromR3x3(const tnl_matrix_3x3& R);
/// A quaternion of length s gives s^2 times a rotation.
tnl_matrix_3x3 R3x3FromQuaternion(const tnl_vector_4& q);

/// `axis` may have any length; a zero axis gives the identity.
tnl_vector_4 QuaternionFromAxisAngle(const tnl_vector_3& axis, double angle);
tnl_vector_4 QuaternionFromTwistVector(const tnl_vector_3& v);
/// For a unit quaternion. A negative w gives an angle above pi.
tnl_vector_3 TwistVectorFromQuaternion(const tnl_vector_4& q);
