/*
 * Builds matrices that scale and centre image points, and applies them to single points or, in
 * place, to lists. Both builders set the last entry to exactly 1, as the check before each use
 * demands.
 */
#include "libs/multiview/geometry/ConditioningUtils.h"

#include <numbers>

#include "libs/checks/Check.h"

namespace ConditioningUtils {
namespace {

void CheckConditioner(const tnl_matrix_3x3& C) {
    QUARNEL_CHECK_AS(C(2, 2) == 1.0, "C[2][2] == 1.0");
}

// The shift is multiplied by w, so homogeneous points need no division first, and a point at
// infinity (w = 0) is only scaled.
tnl_vector_2 Apply(const tnl_matrix_3x3& C, const tnl_vector_2& point, double w) {
    return {C(0, 0) * point.x() + C(0, 2) * w, C(1, 1) * point.y() + C(1, 2) * w};
}

}  // namespace

tnl_matrix_3x3 ConditionerFromImage(int width, int height, double aspect) {
    // Dividing by the aspect too brings y to the units of x. A 1000 x 500 image with aspect 1 gets
    // sy = 0.001 and a shift of -0.25, so y runs from -0.25 to 0.25.
    const double sy = 1 / (width * aspect);
    return tnl_matrix_3x3{{1.0 / width, 0, -0.5}, {0, sy, -0.5 * height * sy}, {0, 0, 1}};
}

tnl_matrix_3x3 ConditionerFromPoints(tmv_points_2d points) {
    const auto [mean, radius] = tmv_spread_of(points);
    const double s = std::numbers::sqrt2 / radius;
    return tnl_matrix_3x3{{s, 0, -mean.x() * s}, {0, s, -mean.y() * s}, {0, 0, 1}};
}

tnl_vector_2 Condition(const tnl_matrix_3x3& C, const tnl_vector_2& point) {
    CheckConditioner(C);
    return Apply(C, point, 1);
}

tnl_vector_3 Condition(const tnl_matrix_3x3& C, const tnl_vector_3& point) {
    tnl_vector_3 result = point;
    Condition(C, std::span(&result, 1));
    return result;
}

void Condition(const tnl_matrix_3x3& C, std::span<tnl_vector_2> points) {
    CheckConditioner(C);
    for (tnl_vector_2& point : points) point = Apply(C, point, 1);
}

void Condition(const tnl_matrix_3x3& C, std::span<tnl_vector_3> points) {
    CheckConditioner(C);
    // The third coordinate stays as it is, since the last row of C is (0, 0, 1).
    for (tnl_vector_3& point : points) point.head<2>() = Apply(C, point.head<2>(), point.z());
}

}  // namespace ConditioningUtils
