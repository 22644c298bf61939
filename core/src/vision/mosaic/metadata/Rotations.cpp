/*
 * Converts between the quaternion of the model and the three forms of a document. The direction
 * cosine matrix D links them: both angle conversions go through it, and it is the transpose of the
 * rotation matrix throughout.
 */
#include "core/src/vision/mosaic/metadata/Rotations.h"

#include <Eigen/Geometry>
#include <cmath>
#include <numbers>

#include "libs/numerics/rotations/RotationRepresentations.h"

namespace Metadata {
namespace {

constexpr double kDegree = std::numbers::pi / 180;

}  // namespace

tnl_matrix_3x3 toDirectionCosines(const Quaternion& q) {
    // The library's vectors have the real part last, the model's quaternion has it first.
    return R3x3FromQuaternion({q.b, q.c, q.d, q.a}).transpose();
}

Quaternion fromDirectionCosines(const tnl_matrix_3x3& D) {
    const tnl_vector_4 q = QuaternionFromR3x3(D.transpose());
    return {q.w(), q.x(), q.y(), q.z()};
}

TaitBryanAngles toAngles(const Quaternion& q) {
    constexpr double kLeastCosine = 1e-8;
    const tnl_matrix_3x3 D = toDirectionCosines(q);
    // Near the vertical, the arc sine of D(1, 2) would lose half its digits.
    const double cosPitch = std::hypot(D(1, 0), D(1, 1));
    // Here yaw and roll turn about the same line and only their combination is known, so the roll
    // takes all of it.
    if (cosPitch < kLeastCosine) {
        return {0, D(1, 2) > 0 ? 90.0 : -90.0, std::atan2(D(2, 0), D(0, 0)) / kDegree};
    }
    return {std::atan2(-D(1, 0), D(1, 1)) / kDegree, std::atan2(D(1, 2), cosPitch) / kDegree,
            std::atan2(-D(0, 2), D(2, 2)) / kDegree};
}

Quaternion fromAngles(const TaitBryanAngles& angles) {
    const auto turn = [](double degrees, int axis) {
        return Eigen::AngleAxisd(degrees * kDegree, tnl_vector_3::Unit(axis));
    };
    // Multiplying on the right makes each turn act about the axes already turned.
    const auto rotation = turn(angles.yaw, 2) * turn(angles.pitch, 0) * turn(angles.roll, 1);
    return fromDirectionCosines(rotation.toRotationMatrix().transpose());
}

// A quaternion and its negative are the same rotation, so the sign can be chosen to let
// fromImaginaryPart take the positive root.
tnl_vector_3 toImaginaryPart(const Quaternion& q) {
    const tnl_vector_3 v(q.b, q.c, q.d);
    return q.a < 0 ? tnl_vector_3(tnl_vector_3::Zero() - v) : v;  // without negative zeros
}

Quaternion fromImaginaryPart(const tnl_vector_3& v) {
    constexpr double kRounding = 1e-10;  // of a half turn written with eleven decimals
    const double square = 1 - v.squaredNorm();
    // A half turn with two parts of 0.70710678119 has squares that sum to about 1 + 1e-11. The
    // difference of -1e-11 lies within the tolerance and counts as 0.
    return {square < 0 && square > -kRounding ? 0 : std::sqrt(square), v.x(), v.y(), v.z()};
}

}  // namespace Metadata
