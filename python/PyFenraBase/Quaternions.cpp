/*
 * Converts rotations between quaternions, matrices and Euler angles. The Euler conversion
 * normalises its quaternion and goes through MatrixFromQuaternion; the other two are plain
 * formulas that do not check the scale of their input.
 */
#include "python/PyFenraBase/Quaternions.h"

#include <cmath>
#include <limits>

namespace Fenra {

TVector4 QuaternionFromMatrix(const TMatrix3& R) {
    // Four times the products of the components. Each row is a multiple of the quaternion, and the
    // one with the largest square is the best conditioned.
    const double xy = R[0][1] + R[1][0], xz = R[0][2] + R[2][0], yz = R[1][2] + R[2][1];
    const double wx = R[2][1] - R[1][2], wy = R[0][2] - R[2][0], wz = R[1][0] - R[0][1];
    const TMatrix4 products{{{1 + R[0][0] - R[1][1] - R[2][2], xy, xz, wx},
                             {xy, 1 - R[0][0] + R[1][1] - R[2][2], yz, wy},
                             {xz, yz, 1 - R[0][0] - R[1][1] + R[2][2], wz},
                             {wx, wy, wz, 1 + R[0][0] + R[1][1] + R[2][2]}}};
    // The real part is the starting choice and wins ties. For the identity the diagonal is 0, 0,
    // 0, 4, so row 3 is (0, 0, 0, 4), the divisor 4 and the result (0, 0, 0, 1).
    int best = 3;
    for (int i = 0; i < 3; ++i) {
        if (products[i][i] > products[best][best]) best = i;
    }

    TVector4 quaternion = products[best];
    // The row holds 4 * q[best] * q and its diagonal element 4 * q[best]^2, so this is 4 *
    // |q[best]|, and the division leaves q with q[best] positive.
    const double divisor = 2 * std::sqrt(products[best][best]);
    for (double& component : quaternion) component /= divisor;
    return quaternion;
}

TMatrix3 MatrixFromQuaternion(const TVector4& quaternion) {
    const auto [x, y, z, w] = quaternion;
    return {{{w * w + x * x - y * y - z * z, 2 * (x * y - w * z), 2 * (x * z + w * y)},
             {2 * (x * y + w * z), w * w - x * x + y * y - z * z, 2 * (y * z - w * x)},
             {2 * (x * z - w * y), 2 * (y * z + w * x), w * w - x * x - y * y + z * z}}};
}

TVector3 EulerAnglesFromQuaternion(const TVector4& quaternion) {
    constexpr double kGimbalLockCosine = 16 * std::numeric_limits<float>::epsilon();
    const auto [x, y, z, w] = quaternion;
    const double length = std::hypot(std::hypot(x, y, z), w);
    // A zero quaternion cannot be normalised, so it gives three zero angles.
    if (length == 0) return {};

    const TMatrix3 R = MatrixFromQuaternion({x / length, y / length, z / length, w / length});
    // The first column is (cos y cos z, cos y sin z, -sin y). Its upper part has the length |cos
    // y|, which keeps the y angle within a quarter turn either way.
    const double cosineOfY = std::hypot(R[0][0], R[1][0]);
    const double aboutY = std::atan2(-R[2][0], cosineOfY);
    // At a quarter turn about y, the x and z turns share one axis and the elements used below
    // vanish. With z set to 0 the middle row is (0, cos x, -sin x), which gives x the whole turn.
    if (cosineOfY <= kGimbalLockCosine) return {std::atan2(-R[1][2], R[1][1]), aboutY, 0};
    return {std::atan2(R[2][1], R[2][2]), aboutY, std::atan2(R[1][0], R[0][0])};
}

}  // namespace Fenra
