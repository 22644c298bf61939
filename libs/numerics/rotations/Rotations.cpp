/*
 * Converts and differentiates rotation vectors held in plain arrays, mapping the arrays as Eigen
 * types so that results are written straight into the caller's memory. Angles near zero are
 * handled apart, because the axis is undefined there.
 */
#include "libs/numerics/rotations/Rotations.h"

#include <Eigen/Geometry>
#include <cmath>
#include <limits>
#include <numbers>

#include "libs/numerics/rotations/RotationRepresentations.h"

namespace CorePandrelTypesUtils {
namespace {

using Eigen::Matrix3d;
using Eigen::Vector3d;

constexpr double kEpsilon = std::numeric_limits<double>::epsilon();

}  // namespace

void RotationMatrixFromRotationVector(std::span<const double, 3> i_RotationVector,
                                      std::span<double, 9> o_Matrix) {
    const Vector3d vector = Vector3d::Map(i_RotationVector.data());
    tnl_matrix_3x3::Map(o_Matrix.data()) =
        R3x3FromTwistVector(vector.norm() < 100 * kEpsilon ? Vector3d::Zero() : vector);
}

void RotationMatrixDerivatives(std::span<const double, 3> i_RotationVector,
                               std::span<double, 27> o_Derivatives) {
    const Vector3d vector = Vector3d::Map(i_RotationVector.data());
    const double angle = vector.norm();
    if (angle < 10 * kEpsilon) {
        for (int m = 0; m < 3; ++m) {
            // Near zero the rotation is I + [v]x, whose derivative by component m is the cross
            // matrix of that unit vector.
            tnl_matrix_3x3::Map(&o_Derivatives[9 * m]) = tnl_cross_matrix(Vector3d::Unit(m));
        }
        return;
    }

    const Vector3d axis = vector / angle;
    const double cosine = std::cos(angle);
    const double sine = std::sin(angle);
    // The derivative of Rodrigues' formula by the angle with the axis held fixed.
    const Matrix3d byAngle =
        cosine * tnl_cross_matrix(axis) + sine * (axis * axis.transpose() - Matrix3d::Identity());
    for (int m = 0; m < 3; ++m) {
        // The chain rule splits each derivative in two: the angle changes at the rate axis[m], and
        // the axis by this vector, which is perpendicular to it. For (0, 0, pi/2) and m = 2 the
        // axis does not change, and the result is diag(-1, -1, 0).
        const Vector3d axisChange = (Vector3d::Unit(m) - axis[m] * axis) / angle;
        const Matrix3d outer = axisChange * axis.transpose();
        tnl_matrix_3x3::Map(&o_Derivatives[9 * m]) = axis[m] * byAngle +
                                                     sine * tnl_cross_matrix(axisChange) +
                                                     (1 - cosine) * (outer + outer.transpose());
    }
}

void WrapRotationVector(std::span<double, 3> io_RotationVector) {
    // `auto` keeps this a view; a Vector3d would be a copy and the caller's array would not
    // change.
    auto vector = Vector3d::Map(io_RotationVector.data());
    const double angle = vector.norm();
    // An angle of 3 pi/2 has the remainder -pi/2, so the factor is -1/3: the axis flips and the
    // angle becomes pi/2.
    if (angle > std::numbers::pi) vector *= std::remainder(angle, 2 * std::numbers::pi) / angle;
}

void QuaternionToRotationVector(std::span<double, 3> o_RotationVector,
                                std::span<const double, 4> i_Quaternion) {
    Vector3d vector = Vector3d::Map(i_Quaternion.data());
    const double length = vector.norm();
    // atan2 depends only on the ratio of its arguments, so the quaternion's length cancels: (0, 0,
    // 2, 2) gives (0, 0, pi/2).
    if (length >= 10 * kEpsilon) vector *= 2 * std::atan2(length, i_Quaternion[3]) / length;
    Vector3d::Map(o_RotationVector.data()) = vector;
}

std::vector<TMatrix3> AxisAlignedRotations() {
    std::vector<Vector3d> directions;
    for (int axis = 0; axis < 3; ++axis) {
        for (const double sign : {1.0, -1.0}) directions.push_back(sign * Vector3d::Unit(axis));
    }

    std::vector<TMatrix3> rotations;
    for (const Vector3d& first : directions) {
        for (const Vector3d& second : directions) {
            // Six first columns with four perpendicular second ones make 24. The cross product as
            // third column keeps the determinant at +1, and +x with +y comes first, which is the
            // identity.
            if (first.dot(second) != 0) continue;
            tnl_matrix_3x3::Map(rotations.emplace_back().data()) << first, second,
                first.cross(second);
        }
    }
    return rotations;
}

}  // namespace CorePandrelTypesUtils
