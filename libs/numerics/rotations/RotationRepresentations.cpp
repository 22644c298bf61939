#include "libs/numerics/rotations/RotationRepresentations.h"

#include <algorithm>
#include <cmath>

#include "libs/checks/Check.h"

namespace {

constexpr double kLeastAngle = 1e-12;
constexpr double kLeastQuaternionAngle = 1e-8;
/// Nearer than this to a half-turn, rounding spoils the antisymmetric part as a guide to the axis.
constexpr double kHalfTurnSine = 1e-4;

/// The axis times twice the sine of the angle.
tnl_vector_3 AntisymmetricPart(const tnl_matrix_3x3& R) {
    return {R(2, 1) - R(1, 2), R(0, 2) - R(2, 0), R(1, 0) - R(0, 1)};
}

/// The axis, up to its sign: the symmetric part of R is c I + (1 - c) axis axis^T.
tnl_vector_3 AxisFromSymmetricPart(const tnl_matrix_3x3& R, double cosine) {
    const tnl_matrix_3x3 outer = (R + R.transpose()) / 2 - cosine * tnl_matrix_3x3::Identity();
    int largest = 0;
    outer.diagonal().maxCoeff(&largest);
    return outer.col(largest).normalized();
}

tnl_vector_3 UncheckedTwistVector(const tnl_matrix_3x3& R) {
    const tnl_vector_3 a = AntisymmetricPart(R);
    const double cosine = std::clamp((R.trace() - 1) / 2, -1.0, 1.0);
    const double sine = std::min(a.norm() / 2, 1.0);
    const double angle = std::atan2(sine, cosine);
    if (cosine <= 0 && sine < kHalfTurnSine) {
        const tnl_vector_3 axis = AxisFromSymmetricPart(R, cosine);
        return (sine > kLeastAngle && axis.dot(a) < 0 ? -angle : angle) * axis;
    }
    return a * (sine > kLeastAngle ? angle / (2 * sine) : 0.5);
}

tnl_vector_4 Quaternion(const tnl_vector_3& v, double w) {
    return {v.x(), v.y(), v.z(), w};
}

}  // namespace

tnl_matrix_3x3 R3x3FromTwistVector(const tnl_vector_3& v) {
    const double angle = v.norm();
    const tnl_matrix_3x3 W = tnl_cross_matrix(v);
    if (angle < kLeastAngle) return tnl_matrix_3x3::Identity() + W;
    return tnl_matrix_3x3::Identity() +
           (std::sin(angle) * W + (1 - std::cos(angle)) / angle * W * W) / angle;
}

tnl_vector_3 TwistVectorFromR3x3(const tnl_matrix_3x3& R) {
    const tnl_vector_3 v = UncheckedTwistVector(R);
    QUARNEL_CHECK_AS((R - R3x3FromTwistVector(v)).norm() < 1e-6,
                     "(R - R3x3FromTwistVector(v)).fro_norm() < 1e-6");
    return v;
}

tnl_vector_4 QuaternionFromR3x3(const tnl_matrix_3x3& R) {
    // 4 q q^T in the order w, x, y, z; the row of the largest diagonal entry is the most precise.
    const tnl_vector_3 a = AntisymmetricPart(R);
    tnl_matrix_4x4 outer;
    outer << 1 + R.trace(), a.transpose(), a,
        R + R.transpose() + (1 - R.trace()) * tnl_matrix_3x3::Identity();
    int largest = 0;
    for (int i = 1; i < 4; ++i) {
        if (outer(i, i) > outer(largest, largest)) largest = i;
    }
    const tnl_vector_4 q = outer.row(largest) / std::sqrt(4 * outer(largest, largest));
    return Quaternion(q.tail<3>(), q[0]);
}

tnl_matrix_3x3 R3x3FromQuaternion(const tnl_vector_4& q) {
    const tnl_vector_3 v = q.head<3>();
    return (q.w() * q.w() - v.squaredNorm()) * tnl_matrix_3x3::Identity() +
           2 * (v * v.transpose() + q.w() * tnl_cross_matrix(v));
}

tnl_vector_4 QuaternionFromAxisAngle(const tnl_vector_3& axis, double angle) {
    const double length = axis.norm();
    if (length == 0) return {0, 0, 0, 1};
    return Quaternion(std::sin(angle / 2) / length * axis, std::cos(angle / 2));
}

tnl_vector_4 QuaternionFromTwistVector(const tnl_vector_3& v) {
    const double angle = v.norm();
    const double factor = angle >= kLeastQuaternionAngle ? std::sin(angle / 2) / angle : 0.5;
    return Quaternion(factor * v, std::cos(angle / 2));
}

tnl_vector_3 TwistVectorFromQuaternion(const tnl_vector_4& q) {
    // Near the identity w says nothing about the angle, and at -1 the sine alone does.
    const double sine = q.head<3>().norm();
    if (sine < kLeastQuaternionAngle) return std::copysign(2, q.w()) * q.head<3>();
    return 2 * std::atan2(sine, q.w()) / sine * q.head<3>();
}
