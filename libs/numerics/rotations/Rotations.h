#pragma once

#include <array>
#include <span>
#include <vector>

// Rotations on plain arrays, as subjects store them. A rotation vector is the unit axis of a
// rotation times its angle in radians.
namespace CorePandrelTypesUtils {

using TVector3 = std::array<double, 3>;
using TMatrix3 = std::array<double, 9>;  ///< Row-major.

/// Rodrigues' formula. The matrix is row-major.
void RotationMatrixFromRotationVector(std::span<const double, 3> i_RotationVector,
                                      std::span<double, 9> o_Matrix);

/// Three row-major matrices, one after the other: the partial derivatives of the rotation matrix
/// by each component of the vector.
void RotationMatrixDerivatives(std::span<const double, 3> i_RotationVector,
                               std::span<double, 27> o_Derivatives);

/// Rewrites the vector as the same rotation with an angle of at most pi.
void WrapRotationVector(std::span<double, 3> io_RotationVector);

/// The quaternion is (x, y, z, w) and need not have unit length. A negative w gives an angle
/// above pi.
void QuaternionToRotationVector(std::span<double, 3> o_RotationVector,
                                std::span<const double, 4> i_Quaternion);

/// The 24 proper rotations of the cube, the identity first.
std::vector<TMatrix3> AxisAlignedRotations();

}  // namespace CorePandrelTypesUtils
